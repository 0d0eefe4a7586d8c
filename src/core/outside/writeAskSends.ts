import type { Card } from '../../shared/cards/card.ts';
import { FEEDBACK_CARD, READER_CARD } from '../../shared/cards/ids.ts';
import { outsideAskGone, outsideAskOfReader } from '../../shared/i18n/messages.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import type { CardClick, ChoiceTaker, ClickOutcome } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../cards/press.ts';
import type { IntegrationCalls } from '../integrations/integrationCalls.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TypedWake } from '../wakes/wake.ts';
import {
  type AskChoice,
  buttonSends,
  carriesWords,
  chosenOn,
  type IntegrationPresses,
  integrationApprovalCard,
  integrationCardId,
  integrationChoiceOf,
  isChoiceFor,
  readerApprovalCard,
  shownOn,
} from './approvalCard.ts';
import type { BuildRows } from './buildRows.ts';
import { feedbackCard } from './feedback/feedbackCard.ts';
import type { FeedbackWrite } from './feedback/feedbackHost.ts';
import type { GithubGatewayService } from './githubGatewayService.ts';
import {
  type HeldCall,
  heldCallOf,
  holdCall,
  sendEach,
  type WriteAskSent,
  waitingCalls,
} from './heldCalls.ts';
import type { ReaderWebService } from './readerWebService.ts';
import { CUT_OFF, writeAnsweredWake, writeSentLine } from './writeAnswered.ts';

export interface WriteAskSendsHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'delivery' | 'get' | 'listLive'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly gateway: Pick<GithubGatewayService, 'sendAsk'>;
  readonly web: Pick<ReaderWebService, 'sendTaken'>;
  readonly buildRows: Pick<BuildRows, 'answer'>;
  readonly integrations: Pick<IntegrationCalls, 'sendAsk'>;
  /** Hands the task's crewmate a choice with all that the captain sent along. */
  readonly crewmateHears: ChoiceTaker;
  /** The steerwright hears of it. */
  readonly notify: (wake: TypedWake, taskId: string) => void;
  /** A line in Activity. */
  readonly tell: (text: string, taskId: string) => void;
}

const NOT_NOW = 'The captain chose Not now. Nothing was sent.';
const NEWER_FEEDBACK = 'A newer version took its place. Nothing was sent.';

/**
 * Has the captain's clicks send the calls that waited for them. The choice is kept with the click, and a call is taken off
 * the record before it leaves: so the next start sends what never left, and nothing that did.
 */
export class WriteAskSends {
  readonly #host: WriteAskSendsHost;

  constructor(host: WriteAskSendsHost) {
    this.#host = host;
  }

  /** Shows the captain what a task waits for, on one card of the app's, and answers its id. */
  present(taskId: string): string {
    const { hostCards } = this.#host;
    const card = this.cardOf(taskId);
    if (card) {
      hostCards.raiseHostCard(card);
      return card.id;
    }
    for (const id of [READER_CARD + taskId, integrationCardId(taskId)]) {
      hostCards.withdrawHostCard(id, 'nothing waits on it');
    }
    return integrationCardId(taskId);
  }

  /** All calls of a reader of strangers' words; of other work those of integrations, since its own cards ask for the rest. */
  cardOf(taskId: string): HostCard | undefined {
    const { tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return undefined;
    const isReader = isUnsafeDataReader(task);
    const asked = () => waitingCalls(tasks, taskId).filter(({ kind }) => isReader || kind === 'integration');
    const asks = asked();
    if (asks.length === 0) return undefined;
    const presses: IntegrationPresses = {
      choose: (askId, choice) => (click) => this.#choose(click, new Map([[askId, choice]])),
      send: (click) => this.#choose(click, chosenOn(click, asked())),
      nothingNow: (click) =>
        this.#choose(click, new Map(shownOn(click, asked()).map(({ id }) => [id, 'deny']))),
    };
    if (isReader) return readerApprovalCard(task, asks, presses);
    const calls = asks.filter((ask) => ask.kind === 'integration');
    return integrationApprovalCard(integrationCardId(taskId), { kind: 'task', task }, calls, presses);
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
        this.present(taskId);
        await sendEach(chosen, (call) => this.#send(taskId, call, choices.get(call.id) ?? 'deny'));
      },
    };
  }

  async #send(taskId: string, call: HeldCall, choice: AskChoice): Promise<void> {
    const { tasks, gateway, web, buildRows, integrations } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return;
    if (call.kind === 'build') return buildRows.answer(taskId, call, choice);
    if (call.kind === 'integration') {
      const caller = { kind: 'task', taskId } as const;
      this.#told(taskId, call, await integrations.sendAsk(caller, call.id, integrationChoiceOf(choice)));
    } else if (call.kind === 'web') {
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

  #told(taskId: string, { id, kind, call, place }: HeldCall, sent: WriteAskSent): void {
    this.#host.tell(writeSentLine({ kind, call, place }, sent.outcome), taskId);
    this.#host.notify(writeAnsweredWake({ id, call, place }, sent), taskId);
  }
}
