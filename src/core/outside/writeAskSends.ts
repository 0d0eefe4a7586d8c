import type { Card } from '../../shared/cards/card.ts';
import { FEEDBACK_CARD } from '../../shared/cards/ids.ts';
import {
  outsideAskGone,
  outsideAskOfReader,
  outsideNotSent,
  outsideOpened,
  outsideRefused,
  outsideSent,
  outsideUnknown,
} from '../../shared/i18n/messages.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import type { WriteOutcome } from '../../shared/records/taskDelivery.ts';
import type { CardClick, ChoiceTaker, ClickOutcome } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../cards/press.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TypedWake } from '../wakes/wake.ts';
import {
  type AskChoice,
  allowFieldOf,
  buttonSends,
  isChoiceFor,
  readerApprovalCard,
} from './approvalCard.ts';
import type { BuildRows } from './buildRows.ts';
import { feedbackCard } from './feedback/feedbackCard.ts';
import type { FeedbackWrite } from './feedback/feedbackHost.ts';
import type { GithubGatewayService } from './githubGatewayService.ts';
import { type HeldCall, heldCallOf, holdCall, type WriteAskSent, waitingCalls } from './heldCalls.ts';
import type { ReaderWebService } from './readerWebService.ts';

export interface WriteAskSendsHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'delivery' | 'get' | 'listLive'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly gateway: Pick<GithubGatewayService, 'sendAsk'>;
  readonly web: Pick<ReaderWebService, 'sendTaken'>;
  readonly buildRows: Pick<BuildRows, 'answer'>;
  /** Hands the task's crewmate a choice with all that the captain sent along. */
  readonly crewmateHears: ChoiceTaker;
  /** The steerwright hears of it. */
  readonly notify: (wake: TypedWake, taskId: string) => void;
  /** A line in Activity. */
  readonly tell: (text: string, taskId: string) => void;
}

const NOT_NOW = 'The captain chose Not now. Nothing was sent.';
const NEWER_FEEDBACK = 'A newer version took its place. Nothing was sent.';
const CUT_OFF = 'The app ended before its answer came';

/**
 * Has the captain's clicks send the calls that waited for them. The choice is kept with the click, and a call is taken off
 * the record before it leaves: so the next start sends what never left, and nothing that did.
 */
export class WriteAskSends {
  readonly #host: WriteAskSendsHost;

  constructor(host: WriteAskSendsHost) {
    this.#host = host;
  }

  /** Shows the captain what a reader's task waits for, on one card. */
  present(taskId: string): void {
    const card = this.cardOf(taskId);
    if (card) this.#host.hostCards.raiseHostCard(card);
  }

  cardOf(taskId: string): HostCard | undefined {
    const { tasks } = this.#host;
    const task = tasks.get(taskId);
    const asks = waitingCalls(tasks, taskId);
    if (task === undefined || asks.length === 0) return undefined;
    return readerApprovalCard(task, asks, {
      send: (click) => this.#choose(click, chosenOn(click, waitingCalls(tasks, taskId))),
      nothingNow: (click) => {
        const isShown = ({ id }: HeldCall) => click.card.body.includes(allowFieldOf(id));
        const shown = waitingCalls(tasks, taskId).filter(isShown);
        return this.#choose(click, new Map(shown.map(({ id }) => [id, 'deny'])));
      },
    });
  }

  /** Keeps feedback on the app in the place of what the task kept of it before, and shows it to the captain. */
  keepFeedback(taskId: string, { path, body, facts }: FeedbackWrite): string {
    const { tasks, hostCards } = this.#host;
    const call = {
      call: `POST ${path}`,
      place: 'GitHub',
      kind: 'feedback',
      path,
      input: body,
      ...facts,
    } as const;
    for (const { id, kind } of waitingCalls(tasks, taskId)) {
      if (kind !== 'feedback') continue;
      tasks.delivery.recordWriteAskOutcome(taskId, id, { kind: 'refused', why: NEWER_FEEDBACK });
      hostCards.withdrawHostCard(FEEDBACK_CARD + id, 'revised');
    }
    const { id } = holdCall(tasks, taskId, call);
    const card = this.feedbackCardOf(taskId, id);
    if (card) hostCards.raiseHostCard(card);
    return id;
  }

  feedbackCardOf(taskId: string, askId: string): HostCard | undefined {
    const ask = waitingCalls(this.#host.tasks, taskId).find(({ id }) => id === askId);
    if (ask?.kind !== 'feedback') return undefined;
    return feedbackCard(taskId, ask, {
      submit: (click) => this.#choose(click, new Map([[askId, 'once']])),
      notNow: (click) => this.#choose(click, new Map([[askId, 'deny']])),
    });
  }

  /** The card with the calls that its buttons would send. */
  readonly withCalls = (card: Card): Card => {
    const { actions, body, taskId = '' } = card;
    const sends = actions.flatMap(({ label, effect }) => {
      if (effect?.kind !== 'request_write') return [];
      const asks = this.#host.tasks.get(taskId)?.delivery?.writeAsks;
      const call = heldCallOf(asks?.find(({ id }) => id === effect.ask));
      return call ? buttonSends(label, call) : [];
    });
    return sends.length === 0 ? card : { ...card, body: body + sends.join('') };
  };

  /** A crewmate's own card sends one call that it kept. */
  readonly requestWrite = (click: CardClick): ClickOutcome => {
    const { taskId = '' } = click.card;
    const { effect } = click.action;
    const { tasks } = this.#host;
    const task = tasks.get(taskId);
    const ask = effect?.kind === 'request_write' ? effect.ask : '';
    // What strangers wrote may have worded the card.
    if (task && isUnsafeDataReader(task)) throw new CardChoiceUnavailableError(outsideAskOfReader());
    if (!waitingCalls(tasks, taskId).some(({ id }) => id === ask)) {
      throw new CardChoiceUnavailableError(outsideAskGone());
    }
    return this.#choose(click, new Map([[ask, 'once']]));
  };

  /** Carries on what the last run's end cut off. */
  async resume(): Promise<void> {
    const { tasks } = this.#host;
    for (const { id: taskId, delivery } of tasks.listLive()) {
      for (const ask of delivery?.writeAsks ?? []) {
        const call = heldCallOf(ask);
        if (call === undefined || ask.outcome !== undefined) continue;
        if (ask.takenAt !== undefined) {
          const outcome = { kind: 'unknown', why: CUT_OFF } as const;
          tasks.delivery.recordWriteAskOutcome(taskId, ask.id, outcome);
          this.#told(taskId, call, { ok: false, call: call.call, place: call.place, outcome });
        } else if (isChoiceFor(call, ask.choice)) await this.#send(taskId, call, ask.choice);
      }
    }
  }

  #choose(click: CardClick, choices: ReadonlyMap<string, AskChoice>): ClickOutcome {
    const { tasks, crewmateHears } = this.#host;
    const { taskId = '' } = click.card;
    const heard = carriesWords(click) ? crewmateHears(click) : {};
    const chosen = waitingCalls(tasks, taskId).filter(({ id }) => choices.has(id));
    return {
      alongside: () => {
        for (const ask of tasks.get(taskId)?.delivery?.writeAsks ?? []) {
          const choice = choices.get(ask.id);
          if (choice) tasks.delivery.keepWriteAsk(taskId, { ...ask, choice });
        }
        heard.alongside?.();
      },
      afterwards: async () => {
        await heard.afterwards?.();
        // Those without a choice go on waiting, on a card of their own.
        if (isUnsafeDataReaderTask(tasks, taskId)) this.present(taskId);
        for (const call of chosen) await this.#send(taskId, call, choices.get(call.id) ?? 'deny');
      },
    };
  }

  async #send(taskId: string, call: HeldCall, choice: AskChoice): Promise<void> {
    const { tasks, gateway, web, buildRows } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return;
    if (call.kind === 'build') return buildRows.answer(taskId, call, choice);
    if (call.kind === 'web') {
      if (tasks.delivery.takeWriteAsk(taskId, call.id) === undefined) return;
      this.#told(taskId, call, await web.sendTaken(taskId, call, choice === 'once' ? 'once' : 'deny'));
    } else if (choice === 'once') {
      this.#told(taskId, call, await gateway.sendAsk(taskId, call.id));
    } else {
      const outcome = { kind: 'refused', why: NOT_NOW } as const;
      tasks.delivery.recordWriteAskOutcome(taskId, call.id, outcome);
      this.#told(taskId, call, { ok: false, call: call.call, place: call.place, outcome });
    }
  }

  #told(taskId: string, { id, kind, call, place }: HeldCall, { outcome, answer }: WriteAskSent): void {
    this.#host.tell(toldOf({ kind, call, place }, outcome), taskId);
    this.#host.notify(
      {
        facts: {
          kind: 'write-answered',
          to: 'steerwright',
          ask: id,
          call,
          place,
          outcome: outcome.kind,
          ...(outcome.kind === 'answered' ? { status: outcome.status } : { why: outcome.why }),
          ...(answer !== undefined && { answer }),
        },
        once: `write-answered:${id}`,
      },
      taskId,
    );
  }
}

function toldOf(
  { kind, call, place }: Pick<HeldCall, 'call' | 'kind' | 'place'>,
  outcome: WriteOutcome,
): string {
  if (outcome.kind === 'refused') return outsideNotSent({ call, place });
  if (outcome.kind === 'unknown') return outsideUnknown({ call, place });
  if (kind === 'web') return outsideOpened({ address: call.replace(/^GET /, '') });
  const { status } = outcome;
  return status >= 400
    ? outsideRefused({ call, place, status: String(status) })
    : outsideSent({ call, place });
}

function isUnsafeDataReaderTask(tasks: Pick<TaskService, 'get'>, taskId: string): boolean {
  const task = tasks.get(taskId);
  return task !== undefined && !isClosedTask(task) && isUnsafeDataReader(task);
}

/** Choices are for the app alone, and what the captain wrote with them is for the crewmate. */
function carriesWords({ sent: { answers, notes, images, files } }: CardClick): boolean {
  const isWritten = answers.some(({ written = '' }) => written !== '');
  return isWritten || [notes, images, files].some(({ length }) => length > 0);
}

function chosenOn({ sent }: CardClick, asks: readonly HeldCall[]): ReadonlyMap<string, AskChoice> {
  const choices = new Map<string, AskChoice>();
  for (const ask of asks) {
    const [choice] = sent.answers.find(({ name }) => name === allowFieldOf(ask.id))?.values ?? [];
    if (isChoiceFor(ask, choice)) choices.set(ask.id, choice);
  }
  return choices;
}
