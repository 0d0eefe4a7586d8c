import type { Card } from '../../../shared/cards/card.ts';
import type { AskRecord } from '../../../shared/records/ask.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';

/** A message of the captain's with the work that it led to. */
export interface AskThread {
  readonly ask: AskRecord;
  /** The tasks that are its work, and those that carry them on. */
  readonly work: readonly TaskRecord[];
}

/** Where a message stands: its work runs, an answer to it is up, or neither. */
export type AskThreadState =
  | { readonly kind: 'waiting'; readonly cardId: string }
  | { readonly kind: 'working' }
  | { readonly kind: 'missing' };

/** Where the answer of a task that closes belongs. */
export type ClosingPlace =
  | { readonly kind: 'revise'; readonly card: string; readonly open: boolean }
  /** Another task carries the work on and answers later. */
  | { readonly kind: 'quiet' }
  | { readonly kind: 'note'; readonly answering: true };

export interface AskEndingGround {
  readonly tasks: Pick<TaskService, 'get' | 'capture' | 'graph'>;
  readonly cards: Pick<CardService, 'snapshot' | 'has' | 'offeredAt' | 'stored'>;
  readonly inbox: Pick<InboxStore, 'awaitsResponse'>;
  /** The messages whose words still wait for a turn, and those that the running one has read. */
  readonly unread: () => ReadonlySet<string>;
}

/** The one reader of whether a message of the captain's has ended, and what it waits for. */
export class AskEnding {
  readonly #ground: AskEndingGround;

  constructor(ground: AskEndingGround) {
    this.#ground = ground;
  }

  /** The messages that have not ended, the oldest first; those of a running turn only when they are asked for. */
  openThreads(withRunningTurn = false): readonly AskThread[] {
    return this.#ground.tasks.capture
      .listUnendedAsks()
      .filter(
        ({ takenBackAt, turnState }) => takenBackAt === null && (withRunningTurn || turnState !== 'open'),
      )
      .map((ask) => this.#threadOf(ask));
  }

  thread(askId: string): AskThread | undefined {
    const ask = this.#ground.tasks.capture.getAsk(askId);
    return ask && this.#threadOf(ask);
  }

  state(thread: AskThread): AskThreadState {
    const card = this.#answerUp(thread);
    if (card) return { kind: 'waiting', cardId: card.id };
    return this.isCovered(thread) ? { kind: 'working' } : { kind: 'missing' };
  }

  /** The messages whose answer is up on the card. */
  answeredOn(cardId: string): readonly AskRecord[] {
    return this.openThreads(true).flatMap((thread) => {
      const state = this.state(thread);
      return state.kind === 'waiting' && state.cardId === cardId ? thread.ask : [];
    });
  }

  /** Whether something still runs that answers the message later: its work, or a question to a crewmate. */
  isCovered({ ask, work }: AskThread): boolean {
    if (work.some((task) => !isClosedTask(task))) return true;
    if (ask.requestId === null || !this.#ground.inbox.awaitsResponse(ask.requestId)) return false;
    const asked = ask.taskId === null ? undefined : this.#ground.tasks.get(ask.taskId);
    return asked !== undefined && !isClosedTask(asked);
  }

  /** The work that is told of the message: what goes on, else what it came to. */
  listedWork({ work }: AskThread): readonly TaskRecord[] {
    const goesOn = work.filter((task) => !isClosedTask(task));
    return goesOn.length > 0 ? goesOn : work;
  }

  /** Why no tool may name this message. */
  nameRefusal(askId: string): string | undefined {
    const ask = this.#ground.tasks.capture.getAsk(askId);
    if (ask === undefined) return `No message has the id "${askId}", so nothing was done.`;
    if (ask.takenBackAt !== null) return takenBackRefusal(askId);
    if (ask.acceptedAt !== null || ask.delivery === 'unresolved') {
      return `Message ${askId} has ended, so nothing was done for it. Leave ask_id out, or name one that is open.`;
    }
    if (this.#ground.unread().has(askId)) {
      return `Nothing was done: only a message that a step has read may be named, and ${askId} still waits for its turn.`;
    }
    return undefined;
  }

  /** The captain chose on a card, or closed a note: that accepts the answer to every message which the card answers. */
  captainResponded(card: Card, how: 'close' | 'choice'): void {
    if (how === 'close' && (card.actions.length > 0 || !card.answering)) return;
    if (card.awaiting === 'answer' || card.asking || card.continues) return;
    const { capture } = this.#ground.tasks;
    for (const thread of this.openThreads(true)) {
      if (!this.#answers(card, thread) || this.#hasBegunMore(card, thread)) continue;
      capture.markAnswered(thread.ask.id, card.id);
    }
  }

  closingPlace(taskId: string): ClosingPlace {
    if (this.#goesOnElsewhere(taskId)) return { kind: 'quiet' };
    const { tasks, cards } = this.#ground;
    const accepted = tasks.capture.asksAbove(taskId).findLast(({ answerCardId }) => answerCardId !== null);
    if (accepted?.answerCardId) {
      return { kind: 'revise', card: accepted.answerCardId, open: cards.has(accepted.answerCardId) };
    }
    const up = this.#answersAbout(taskId).at(-1);
    return up ? { kind: 'revise', card: up.id, open: true } : { kind: 'note', answering: true };
  }

  /** What is asked of the crewmate whose task closes, for the messages that its work answers. */
  crewmateStep(taskId: string): readonly string[] {
    const place = this.closingPlace(taskId);
    if (place.kind === 'quiet' || this.#ground.tasks.capture.asksAbove(taskId).length === 0) return [];
    return place.kind === 'revise'
      ? [`Revise card ${place.card} so that it holds the answer, and show no other.`]
      : ['Show the answer on a note with answering set.'];
  }

  #threadOf(ask: AskRecord): AskThread {
    const { tasks } = this.#ground;
    const work = tasks.capture.askCoverage([ask.id]).work.flatMap(({ id }) => tasks.get(id) ?? []);
    // What the app filed the message on stands for the message itself, and is no work.
    return { ask, work: work.filter(({ kind }) => kind === 'work') };
  }

  #answerUp(thread: AskThread): Card | undefined {
    return this.#ground.cards
      .snapshot()
      .filter((card) => !card.ended && isAnswer(card) && this.#answers(card, thread))
      .at(-1);
  }

  #answers(card: Card, thread: AskThread): boolean {
    const shownAt = this.#ground.cards.offeredAt(card.id) ?? card.createdAt;
    return shownAt >= thread.ask.at && this.#belongs(card, thread);
  }

  /** A card belongs to a message by its work, or since the turn that read the message showed it. */
  #belongs(card: Card, { ask, work }: AskThread): boolean {
    const about = [card.taskId, card.reviewTaskId, ...(card.relatedTaskIds ?? [])];
    if (work.some(({ id }) => about.includes(id))) return true;
    const shown = ask.deliveryFacts.entries.some(
      (entry) => entry.outcome === 'action' && entry.kind === 'card' && entry.ref === card.id,
    );
    return shown || this.#ground.tasks.capture.questionsShownOn(card.id).some(({ id }) => id === ask.taskId);
  }

  /** The choice itself started more of the message's work, whose result is the answer then. */
  #hasBegunMore(card: Card, { work }: AskThread): boolean {
    const shownAt = this.#ground.cards.offeredAt(card.id) ?? card.createdAt;
    return work.some(
      (task) => !isClosedTask(task) && task.parentId === card.taskId && task.createdAt > shownAt,
    );
  }

  #answersAbout(taskId: string): readonly Card[] {
    return this.#ground.cards
      .snapshot()
      .filter(
        (card) =>
          !card.ended && isAnswer(card) && [card.taskId, ...(card.relatedTaskIds ?? [])].includes(taskId),
      );
  }

  #goesOnElsewhere(taskId: string): boolean {
    const { graph } = this.#ground.tasks;
    const replacement = graph.replacementOf(taskId);
    const next = replacement === undefined ? undefined : graph.mustResolve(replacement);
    return next !== undefined && !isClosedTask(next);
  }
}

export function takenBackRefusal(askId: string): string {
  return `The captain took back message ${askId}, so nothing was done for it. Stop what you do for it; you are told what to undo.`;
}

/** A card that answers rather than asks; what an agent raised for a message counts, the app's own never do. */
function isAnswer(card: Card): boolean {
  return card.author !== 'host' && card.answering === true;
}
