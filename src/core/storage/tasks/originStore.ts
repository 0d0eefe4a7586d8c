/*
 * Turns an origin into JSON text on saving and checks it against the schema on reading, with its
 * time kept in a column of its own.
 */
import { type SavedOrigin, savedOriginSchema } from '../../../shared/records/taskOrigin.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, numberColumn } from '../columns.ts';
import { prepared } from '../statements.ts';

/** Where tasks came from, one origin each. */
export class TaskOriginStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** The first origin saved stands: a later one answers false. */
  save(taskId: string, origin: SavedOrigin, at: number): boolean {
    const sql = 'INSERT OR IGNORE INTO task_origins (task_id, origin_json, at) VALUES (?, ?, ?)';
    return prepared(this.#db, sql).run(taskId, JSON.stringify(origin), at).changes > 0;
  }

  get(taskId: string): (SavedOrigin & { readonly at: number }) | undefined {
    const row = prepared(this.#db, 'SELECT * FROM task_origins WHERE task_id = ?').get(taskId);
    const origin = row && jsonColumn(row, 'origin_json', savedOriginSchema);
    // Undefined stands both for a task without a row and for a row from which `jsonColumn` gives
    // no origin. `at` is spread over last, so the column's value wins.
    return row && origin && { ...origin, at: numberColumn(row, 'at') };
  }
}
