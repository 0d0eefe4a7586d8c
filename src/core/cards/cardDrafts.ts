import { fitsOnePress } from '../../shared/cards/answers.ts';
import type { CardDraft, CardDraftChange, CardDraftResult } from '../../shared/cards/draft.ts';
import { CONVERSE_TEXT_MAX_CHARS } from '../../shared/cards/limits.ts';
import { characterCount } from '../../shared/common/utf8.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import { CardDraftStore, type SavedDraft, type SavedDraftParts } from '../storage/cards/draftStore.ts';

export interface CardDraftsHost {
  readonly db: AppDatabase;
  /** Told of each change that was taken, with the whole draft after it. */
  readonly push: (draft: CardDraft) => void;
}

const NOTHING: SavedDraftParts = {
  answers: [],
  words: { text: '', at: 0 },
  notes: { notes: [], at: 0 },
};

/**
 * What the captain has put on open cards and not sent yet, so that each window shows the same. It is no answer: no agent
 * sees it, and once its card is answered it is kept nowhere.
 */
export class CardDrafts {
  readonly #host: CardDraftsHost;
  readonly #store: CardDraftStore;

  constructor(host: CardDraftsHost) {
    this.#host = host;
    this.#store = new CardDraftStore(host.db);
  }

  /**
   * Takes what one window changed, but for the parts that another one changed after what this window knew. A change that
   * is refused leaves everything as it was.
   */
  change(cardId: string, change: CardDraftChange): CardDraftResult {
    const { draft, isTaken, refused } = this.#host.db.transaction(() => this.#take(cardId, change));
    if (refused) return { refused };
    if (isTaken) this.#host.push(draft);
    return draft;
  }

  /** The draft of every open card that has one. */
  read(): CardDraft[] {
    return this.#store.list().flatMap((saved) => {
      const opening = this.#store.opening(saved.cardId);
      const isOpen = opening !== undefined && opening.lifecycle === saved.lifecycle;
      return isOpen && saved.parts ? [draftOf(saved, saved.parts)] : [];
    });
  }

  #take(cardId: string, change: CardDraftChange): Taken {
    const opening = this.#store.opening(cardId);
    if (!opening || opening.lifecycle !== change.lifecycle) return { refused: 'closed' };
    const saved = this.#savedIn(cardId, opening.lifecycle);
    const parts = saved.parts ?? NOTHING;
    const revision = saved.revision + 1;
    const next = withChange(parts, change, revision);
    const isTaken = [next.words, next.notes, ...next.answers].some(({ at }) => at === revision);
    if (!isTaken) return { draft: draftOf(saved, parts), isTaken };
    const draft = draftOf({ ...saved, revision }, next);
    const isTooLarge =
      !fitsOnePress(draft.answers) || characterCount(next.words.text) > CONVERSE_TEXT_MAX_CHARS;
    if (isTooLarge) return { refused: 'too-large' };
    this.#store.keep({ ...saved, revision, parts: next });
    return { draft, isTaken };
  }

  /** The draft of this opening; a card that opened anew starts another. */
  #savedIn(cardId: string, lifecycle: string | undefined): SavedDraft {
    const saved = this.#store.get(cardId);
    if (saved?.lifecycle !== lifecycle || !saved) return { cardId, lifecycle, revision: 0, parts: NOTHING };
    if (!saved.parts)
      throw new Error(`The saved draft of card ${cardId} can't be read, so it stays as it is.`);
    return saved;
  }
}

type Taken =
  | { readonly draft: CardDraft; readonly isTaken: boolean; readonly refused?: undefined }
  | {
      readonly refused: 'closed' | 'too-large';
      readonly draft?: undefined;
      readonly isTaken?: undefined;
    };

function withChange(parts: SavedDraftParts, change: CardDraftChange, at: number): SavedDraftParts {
  const { since, words, notes } = change;
  const isNewer = (part: { readonly at: number } | undefined) => part !== undefined && part.at > since;
  const answers = new Map(parts.answers.map((part) => [part.answer.name, part]));
  for (const answer of change.answers ?? []) {
    if (!isNewer(answers.get(answer.name))) answers.set(answer.name, { answer, at });
  }
  return {
    answers: [...answers.values()],
    words: words === undefined || isNewer(parts.words) ? parts.words : { text: words, at },
    notes: notes === undefined || isNewer(parts.notes) ? parts.notes : { notes, at },
  };
}

function draftOf({ cardId, lifecycle, revision }: SavedDraft, parts: SavedDraftParts): CardDraft {
  return {
    cardId,
    ...(lifecycle !== undefined && { lifecycle }),
    revision,
    answers: parts.answers.map(({ answer }) => answer),
    words: parts.words.text || null,
    notes: parts.notes.notes,
  };
}
