import type { Card } from '../../shared/cards/card.ts';
import type { CardServiceHost } from './cardHost.ts';
import type { CardStack } from './cardStack.ts';
import type { CardThreads } from './cardThreads.ts';
import { authorKey, authorOf, type CardWriter } from './cardWriter.ts';

/** Lets what waits for the end of a writer's turn, or for a merge, reach the captain. */
export class CardReleases {
  readonly #host: CardServiceHost;
  readonly #stack: CardStack;
  readonly #threads: CardThreads;
  /** Story notes whose author is done, and whose change is not merged yet. */
  readonly #awaitMerge = new Set<string>();

  constructor(host: CardServiceHost, stack: CardStack, threads: CardThreads) {
    this.#host = host;
    this.#stack = stack;
    this.#threads = threads;
  }

  /** The writer's turn is over: what they wrote on cards is shown, and answered cards return to the captain. */
  closeOut(writer: CardWriter): void {
    const key = authorKey(writer);
    for (const card of [...this.#stack.cards.values()]) {
      const returns = this.#threads.awaitedWriter(card) === key;
      const isHeld = this.#stack.stage.holds(card.id);
      const wrote = isHeld && (this.#stack.stage.writerOf(card.id) ?? authorOf(card)) === key;
      if (!returns && !wrote) continue;
      const verdict = (returns && this.#host.reworkVerdict?.(card)) || 'returns';
      if (this.#host.holdsUntilMerge?.(card)) this.#awaitMerge.add(card.id);
      else if (verdict === 'returns') this.#release(card, returns);
      else if (verdict === 'aside') this.#keepAside(card);
    }
  }

  /** The task's close has written its outcome: the notes that were kept for it reach the captain. */
  releaseNotes(taskId: string): void {
    for (const card of [...this.#stack.cards.values()]) {
      const waits = card.awaiting === 'close-out' || this.#stack.stage.holds(card.id);
      if (card.taskId === taskId && card.actions.length === 0 && waits)
        this.#release(this.#merged(card), true);
    }
  }

  /** The tasks' changes are merged. A note whose author is still in its turn goes on waiting for that. */
  releaseMerged(taskIds: readonly string[]): void {
    for (const cardId of [...this.#awaitMerge]) {
      const card = this.#stack.cards.get(cardId);
      if (card?.taskId !== undefined && !taskIds.includes(card.taskId)) continue;
      this.#awaitMerge.delete(cardId);
      if (card) this.#release(this.#merged(card), true);
    }
  }

  /** The captain gets a card after all that was kept for its change's merge. */
  letThrough(cardId: string): void {
    const card = this.#stack.cards.get(cardId);
    if (this.#awaitMerge.delete(cardId) && card) this.#release(card, true);
  }

  #release(card: Card, returns: boolean): void {
    const { awaiting, ...rest } = card;
    const answer = returns && awaiting ? this.#threads.lastAnswer(card.id) : undefined;
    this.#stack.release(returns || !awaiting ? rest : card, { answer: answer && `answer-${answer.id}` });
  }

  #merged(card: Card): Card {
    return this.#host.onceMerged?.(card) ?? card;
  }

  /** It comes back at the end of a later turn. Whoever opens it meanwhile finds it as its writer left it. */
  #keepAside(card: Card): void {
    const shown = this.#stack.stage.holds(card.id) ? this.#stack.release(card) : card;
    if (!shown.minimized) this.#stack.save({ ...shown, minimized: true }, () => {});
  }
}
