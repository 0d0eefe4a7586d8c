import { z } from 'zod';
import { cardAnswerSchema } from '../../../shared/cards/answers.ts';
import { cardNotesSchema } from '../../../shared/cards/notes.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, numberColumn, optionalText, type Row, textColumn } from '../columns.ts';
import { OPEN_CARD } from '../predicates.ts';
import { prepared } from '../statements.ts';

/** The revision of the draft in which the part last changed. */
const at = z.int().min(0);
const partsSchema = z.object({
  answers: z.array(z.object({ answer: cardAnswerSchema, at })),
  words: z.object({ text: z.string(), at }),
  notes: z.object({ notes: cardNotesSchema, at }),
});
export type SavedDraftParts = z.infer<typeof partsSchema>;

export interface SavedDraft {
  readonly cardId: string;
  /** The opening of the card that it belongs to. */
  readonly lifecycle: string | undefined;
  readonly revision: number;
  /** Nothing where they can't be read. */
  readonly parts: SavedDraftParts | undefined;
}

/** The drafts of open cards. They go with their cards, which `CardStore` sees to. */
export class CardDraftStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** The present opening of a card that is on the stack. */
  opening(cardId: string): { readonly lifecycle: string | undefined } | undefined {
    const sql = `SELECT lifecycle_id FROM cards WHERE id = ? AND ${OPEN_CARD}`;
    const row = prepared(this.#db, sql).get(cardId);
    return row && { lifecycle: optionalText(row, 'lifecycle_id') };
  }

  get(cardId: string): SavedDraft | undefined {
    const row = prepared(this.#db, 'SELECT * FROM card_drafts WHERE card_id = ?').get(cardId);
    return row && readDraft(row);
  }

  keep({ cardId, lifecycle, revision, parts }: SavedDraft): void {
    const sql = `INSERT OR REPLACE INTO card_drafts (card_id, lifecycle_id, revision, parts_json)
      VALUES (?, ?, ?, ?)`;
    prepared(this.#db, sql).run(cardId, lifecycle ?? null, revision, JSON.stringify(parts));
  }

  list(): readonly SavedDraft[] {
    return prepared(this.#db, 'SELECT * FROM card_drafts ORDER BY card_id').all().map(readDraft);
  }
}

function readDraft(row: Row): SavedDraft {
  return {
    cardId: textColumn(row, 'card_id'),
    lifecycle: optionalText(row, 'lifecycle_id'),
    revision: numberColumn(row, 'revision'),
    parts: jsonColumn(row, 'parts_json', partsSchema),
  };
}
