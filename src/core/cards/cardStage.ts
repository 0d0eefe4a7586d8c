import type { Card } from '../../shared/cards/card.ts';
import { type CardVersion, withVersion } from './cardVersion.ts';

/**
 * What the captain sees of each open card. While a newer version waits for the end of its writer's turn, the stage goes
 * on showing the one that was offered before.
 */
export class CardStage {
  readonly #held = new Map<string, { readonly shown: CardVersion; readonly writer: string | undefined }>();

  /** Holds the card's newest version back behind the one that is shown, until its writer's turn ends. */
  hold(cardId: string, shown: CardVersion, writer?: string): void {
    this.#held.set(cardId, { shown, writer });
  }

  /** Lets the newest version through. */
  release(cardId: string): void {
    this.#held.delete(cardId);
  }

  holds(cardId: string): boolean {
    return this.#held.has(cardId);
  }

  /** Answers what puts the stage back to how it shows the card now. */
  remember(cardId: string): () => void {
    const held = this.#held.get(cardId);
    return () => {
      if (held) this.#held.set(cardId, held);
      else this.#held.delete(cardId);
    };
  }

  /** Who wrote the held version, where that is not the card's author. */
  writerOf(cardId: string): string | undefined {
    return this.#held.get(cardId)?.writer;
  }

  /** The card with the version that is on the stage. */
  shown(card: Card): Card {
    const held = this.#held.get(card.id);
    return held ? withVersion(card, held.shown) : card;
  }
}
