import { z } from 'zod';
import { keep, readKept, type WindowStorage } from '../../common/windowStorage.ts';

/** What a window last agreed on with the home about one card's draft. */
const draftBaseSchema = z.object({
  /** The opening of the card that it belongs to. */
  lifecycle: z.string().optional(),
  /** The newest revision that the window took; 0 for none. */
  revision: z.int().min(0),
  /** The mark of each part that was agreed on. */
  parts: z.record(z.string(), z.int()),
});
export type DraftBase = z.infer<typeof draftBaseSchema>;

const KEY = 'ambrovex.cardDraftBase.';

/** The bases of a window's drafts, which outlive its restart. */
export class DraftBases {
  readonly #storage: WindowStorage;

  constructor(storage: WindowStorage) {
    this.#storage = storage;
  }

  read(cardId: string): DraftBase | undefined {
    return readKept(this.#storage, KEY + cardId, draftBaseSchema);
  }

  keep(cardId: string, base: DraftBase): void {
    keep(this.#storage, KEY + cardId, base);
  }

  drop(cardId: string): void {
    this.#storage.removeItem(KEY + cardId);
  }

  /** The cards that have one. */
  cardIds(): readonly string[] {
    return Array.from({ length: this.#storage.length }, (_, place) => this.#storage.key(place) ?? '')
      .filter((key) => key.startsWith(KEY))
      .map((key) => key.slice(KEY.length));
  }
}
