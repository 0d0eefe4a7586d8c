import type { Card } from '../../shared/cards/card.ts';
import { type CardClick, type ClickOutcome, choiceWake } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import {
  type IntegrationApprovalChoice,
  type IntegrationAsk,
  isSameCall,
} from '../integrations/integrationAsk.ts';
import type { EndedAsks, IntegrationAskHost } from '../integrations/integrationAskStore.ts';
import type { IntegrationCaller } from '../integrations/integrationBinding.ts';
import type { IntegrationsService } from '../integrations/integrationsService.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TypedWake } from '../wakes/wake.ts';
import {
  type AskChoice,
  carriesWords,
  chosenOn,
  integrationApprovalCard,
  integrationCardId,
  integrationChoiceOf,
  shownOn,
} from './approvalCard.ts';
import { heldCallOf, holdCall, sendEach, unsentCalls, type WriteAskSent, waitingCalls } from './heldCalls.ts';
import { CUT_OFF, writeAnsweredWake, writeSentLine } from './writeAnswered.ts';

export interface IntegrationAsksHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'delivery' | 'get' | 'listLive'>;
  readonly integrations: Pick<IntegrationsService, 'asks' | 'calls'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  /** Shows the captain what a task waits for, and answers the card. */
  readonly presentTask: (taskId: string) => string;
  readonly isOpenCard: (card: string) => boolean;
  /** Brings an open card before the captain. */
  readonly showOpenCard: (card: string) => void;
  /** The title of a panel, by the key that the integrations know it under. */
  readonly panelTitle: (key: string) => string;
  /** Whether the panel is still there. */
  readonly isPanel: (key: string) => boolean;
  /** The steerwright hears of it. */
  readonly notify: (wake: TypedWake, taskId?: string) => void;
  /** A line in Activity. */
  readonly tell: (text: string, taskId?: string) => void;
}

const DAY_MS = 24 * 60 * 60_000;
const WORDS_GONE =
  'Words from outside that it holds may not be kept any longer. Call again if it is still needed.';

const STEERWRIGHT_CARD = integrationCardId('steerwright');

/**
 * Holds the integrations' calls that wait for the captain's click. A task's lie on its record, and `WriteAskSends` shows
 * and sends them. Those of the steerwright and of panels are kept by the integrations, and shown and sent from here.
 */
export class IntegrationAsks implements IntegrationAskHost {
  readonly #host: IntegrationAsksHost;
  readonly tasks: IntegrationAskHost['tasks'];
  /** What was chosen in this run, and may still wait for others to be sent. */
  readonly #chosen = new Set<string>();

  constructor(host: IntegrationAsksHost) {
    this.#host = host;
    const { tasks } = host;
    this.tasks = {
      keep(taskId, ask) {
        const same = waitingCalls(tasks, taskId).find(
          (one) => one.kind === 'integration' && isSameCall(one, ask),
        );
        const { id } = same ?? holdCall(tasks, taskId, { ...ask, kind: 'integration', call: ask.action });
        return { ...ask, id };
      },
      take(taskId, askId) {
        const call = heldCallOf(tasks.delivery.takeWriteAsk(taskId, askId));
        return call?.kind === 'integration' ? call : undefined;
      },
      record(taskId, askId, outcome) {
        const found = tasks.get(taskId)?.delivery?.writeAsks?.find(({ id }) => id === askId);
        if (!found) return;
        // What the service asked is its own words, which don't stay on a record.
        const { confirming: _, ...ask } = found;
        const { confirming: __, ...came } = { confirming: undefined, ...outcome };
        tasks.delivery.keepWriteAsk(taskId, { ...ask, outcome: came });
      },
    };
  }

  present(caller: IntegrationCaller, ask: IntegrationAsk): string {
    if (caller.kind === 'task') return this.#host.presentTask(caller.taskId);
    const id = caller.kind === 'panel' ? integrationCardId(ask.id) : STEERWRIGHT_CARD;
    const card = this.cardOf({ id });
    if (card) this.#host.hostCards.raiseHostCard(card);
    return id;
  }

  showOpenCard(card: string): boolean {
    if (!this.#host.isOpenCard(card)) return false;
    this.#host.showOpenCard(card);
    return true;
  }

  /** The card as it stands now; nothing once nothing waits on it. */
  cardOf({ id }: Pick<Card, 'id'>): HostCard | undefined {
    const asks = this.#waitingOn(id);
    const panel = asks[0]?.panel;
    if (asks.length === 0) return undefined;
    return integrationApprovalCard(
      id,
      panel === undefined ? { kind: 'steerwright' } : { kind: 'panel', title: this.#host.panelTitle(panel) },
      asks,
      {
        choose: (askId, choice) => (click) => this.#choose(click, new Map([[askId, choice]])),
        send: (click) => this.#choose(click, chosenOn(click, asks.map(asHeld))),
        nothingNow: (click) =>
          this.#choose(click, new Map(shownOn(click, asks).map((ask) => [ask.id, 'deny']))),
      },
    );
  }

  /** Tells of what the last run's end cut off, and shows again what waits without a card. */
  resume(): void {
    const { asks } = this.#host.integrations;
    for (const ask of asks.takeCutOff()) {
      this.#told(ask, { call: ask.action, place: ask.place, outcome: { kind: 'unknown', why: CUT_OFF } });
    }
    for (const { ask, card } of asks.waiting()) {
      if (card !== undefined && this.#host.isOpenCard(card)) continue;
      try {
        asks.showAgain(ask.id);
      } catch (error) {
        console.error(`[outside] The ask ${ask.id} waits, and could not be shown:`, error);
      }
    }
  }

  /** Lets go of what may be kept until then only: a service's question, and whatever a panel would send. */
  endKeptWords(until: number): void {
    this.end({
      isOver: ({ confirming, panel, kept, at }) =>
        (confirming !== undefined || panel !== undefined) &&
        kept !== undefined &&
        at + kept.keptDays * DAY_MS <= until,
      why: () => WORDS_GONE,
    });
  }

  /** Nobody waits for the calls of a panel that is gone, and another panel may take its id. */
  endLostPanels(): void {
    const { isPanel } = this.#host;
    const isOver = ({ panel }: IntegrationAsk) => panel !== undefined && !isPanel(panel);
    this.end({ isOver, why: () => 'Its panel is gone.' });
  }

  end({ by, isOver, why }: EndedAsks): void {
    const { tasks, integrations, hostCards, presentTask } = this.#host;
    const ended = (ask: IntegrationAsk, taskId?: string) => {
      const outcome = { kind: 'refused', why: why(ask) } as const;
      this.#told(ask, { call: ask.action, place: ask.place, outcome }, taskId);
    };
    const taskIds = by ? [] : tasks.listLive().map(({ id }) => id);
    for (const taskId of by?.kind === 'task' ? [by.taskId] : taskIds) {
      const over = unsentCalls(tasks, taskId).flatMap((ask) =>
        ask.kind === 'integration' && isOver(ask) ? ask : [],
      );
      if (over.length === 0) continue;
      for (const ask of over) this.tasks.record(taskId, ask.id, { kind: 'refused', why: why(ask) });
      presentTask(taskId);
      for (const ask of over) ended(ask, taskId);
    }
    if (by?.kind === 'task') return;
    const isTheirs = ({ panel }: IntegrationAsk) =>
      by === undefined || panel === (by.kind === 'panel' ? by.key : undefined);
    for (const { ask, card } of integrations.asks.drop((one) => isTheirs(one) && isOver(one))) {
      const left = card === undefined ? undefined : this.cardOf({ id: card });
      if (left) hostCards.raiseHostCard(left);
      else if (card !== undefined) hostCards.withdrawHostCard(card, 'nothing waits on it');
      ended(ask);
    }
  }

  #waitingOn(cardId: string): readonly IntegrationAsk[] {
    const waiting = this.#host.integrations.asks
      .waiting()
      .flatMap(({ ask }) => (this.#chosen.has(ask.id) ? [] : ask));
    return cardId === STEERWRIGHT_CARD
      ? waiting.filter(({ panel }) => panel === undefined)
      : waiting.filter(({ id, panel }) => panel !== undefined && cardId === integrationCardId(id));
  }

  /** A call is taken before it leaves. Should the app end before that, it still waits, and the next start shows it again. */
  #choose(click: CardClick, choices: ReadonlyMap<string, AskChoice>): ClickOutcome {
    const chosen = this.#waitingOn(click.card.id).filter(({ id }) => choices.has(id));
    return {
      alongside: () => {
        if (carriesWords(click)) this.#host.notify(choiceWake(click));
      },
      afterwards: async () => {
        for (const { id } of chosen) this.#chosen.add(id);
        const [left] = this.#waitingOn(click.card.id);
        if (left) this.#host.integrations.asks.showAgain(left.id);
        await sendEach(chosen, (ask) => this.#send(ask, integrationChoiceOf(choices.get(ask.id))));
      },
    };
  }

  async #send(ask: IntegrationAsk, choice: IntegrationApprovalChoice): Promise<void> {
    const { calls } = this.#host.integrations;
    this.#told(ask, await calls.sendAsk(callerOf(ask), ask.id, choice));
  }

  #told(ask: IntegrationAsk, sent: Omit<WriteAskSent, 'ok'>, taskId?: string): void {
    const { call, place, outcome } = sent;
    const { id, panel } = ask;
    this.#host.tell(writeSentLine({ kind: 'integration', call, place }, outcome), taskId);
    if (panel === undefined) this.#host.notify(writeAnsweredWake({ id, call, place }, sent), taskId);
  }
}

function asHeld({ id }: IntegrationAsk) {
  return { id, kind: 'integration' } as const;
}

function callerOf({ panel }: IntegrationAsk): IntegrationCaller {
  return panel === undefined ? { kind: 'steerwright' } : { kind: 'panel', key: panel };
}
