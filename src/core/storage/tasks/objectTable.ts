import { isDeepStrictEqual } from 'node:util';
import type { AppDatabase } from '../appDatabase.ts';
import { prepared } from '../statements.ts';

export type Fields = Readonly<Record<string, unknown>>;

/** One JSON object for each task, in a table of its own. A task that has no field there has no row. */
export class ObjectTable {
  readonly #db: AppDatabase;
  readonly #table: string;

  constructor(db: AppDatabase, table: string) {
    this.#db = db;
    this.#table = table;
  }

  get(taskId: string): Fields {
    const row = prepared(this.#db, `SELECT value_json FROM ${this.#table} WHERE task_id = ?`).get(taskId);
    return row === undefined ? {} : JSON.parse(String(row.value_json));
  }

  /** Sets the given fields; one given as undefined is taken away. Answers whether anything changed. */
  patch(taskId: string, fields: Fields): boolean {
    const before = this.get(taskId);
    const text = JSON.stringify({ ...before, ...fields });
    if (isDeepStrictEqual(JSON.parse(text), before)) return false;
    if (text === '{}') prepared(this.#db, `DELETE FROM ${this.#table} WHERE task_id = ?`).run(taskId);
    else {
      const sql = `INSERT INTO ${this.#table} (task_id, value_json) VALUES (?, ?)
        ON CONFLICT (task_id) DO UPDATE SET value_json = excluded.value_json`;
      prepared(this.#db, sql).run(taskId, text);
    }
    return true;
  }
}
