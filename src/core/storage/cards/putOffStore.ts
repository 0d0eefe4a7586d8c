import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, optionalNumber, optionalText, type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';

/** A card that the captain put off: until their word where neither a task nor a time is named. */
export interface PutOff {
  readonly cardId: string;
  readonly taskId: string | undefined;
  /** The task whose close brings the card back. */
  readonly closeOf: string | undefined;
  /** When it comes back. */
  readonly dueAt: number | undefined;
  readonly keptAt: number;
}

export class PutOffStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  keep({ cardId, taskId, closeOf, dueAt, keptAt }: PutOff): void {
    const sql = `INSERT OR REPLACE INTO card_put_offs (card_id, task_id, close_of, due_at, kept_at)
      VALUES (?, ?, ?, ?, ?)`;
    prepared(this.#db, sql).run(cardId, taskId ?? null, closeOf ?? null, dueAt ?? null, keptAt);
  }

  drop(cardId: string): void {
    prepared(this.#db, 'DELETE FROM card_put_offs WHERE card_id = ?').run(cardId);
  }

  /** Every one, the oldest first. */
  list(): readonly PutOff[] {
    return prepared(this.#db, 'SELECT * FROM card_put_offs ORDER BY kept_at, card_id').all().map(read);
  }
}

function read(row: Row): PutOff {
  return {
    cardId: textColumn(row, 'card_id'),
    taskId: optionalText(row, 'task_id'),
    closeOf: optionalText(row, 'close_of'),
    dueAt: optionalNumber(row, 'due_at'),
    keptAt: numberColumn(row, 'kept_at'),
  };
}
