import { z } from 'zod';
import type { HandedOrder } from '../session/contract.ts';
import type { AppDatabase } from './appDatabase.ts';
import { numberColumn, parseJson, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

const ordersSchema = z.array(
  z.object({ id: z.string(), kind: z.enum(['prompt', 'steer']), rows: z.array(z.number()) }),
);

interface PlacedWorkRow {
  readonly kept: number;
  readonly orders: readonly HandedOrder[];
}

/**
 * What the home knows of the work that a computer does for it, by task and computer: up to which of its events everything is on the
 * record, which words were handed to it, and what its crewmates' calls were answered. Whoever writes it does so within the
 * write that it speaks of.
 */
export class PlacedStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  of(taskId: string, deviceId: string): PlacedWorkRow {
    const sql = 'SELECT * FROM placed_work WHERE task_id = ? AND device_id = ?';
    const row = prepared(this.#db, sql).get(taskId, deviceId);
    if (row === undefined) return { kept: 0, orders: [] };
    return {
      kept: numberColumn(row, 'kept'),
      orders: parseJson(textColumn(row, 'orders_json'), ordersSchema) ?? [],
    };
  }

  /** The number only ever rises. */
  keep(taskId: string, deviceId: string, kept: number): void {
    this.#db.transaction(() => {
      const before = this.of(taskId, deviceId);
      if (kept > before.kept) this.#save(taskId, deviceId, { ...before, kept });
    });
  }

  keepOrders(taskId: string, deviceId: string, orders: readonly HandedOrder[]): void {
    this.#db.transaction(() => this.#save(taskId, deviceId, { ...this.of(taskId, deviceId), orders }));
  }

  answerOf(taskId: string, callId: string): string | undefined {
    const sql = 'SELECT answer FROM placed_answers WHERE task_id = ? AND call_id = ?';
    const row = prepared(this.#db, sql).get(taskId, callId);
    return row && textColumn(row, 'answer');
  }

  keepAnswer(taskId: string, callId: string, answer: string): void {
    const sql = 'INSERT OR IGNORE INTO placed_answers (task_id, call_id, answer) VALUES (?, ?, ?)';
    prepared(this.#db, sql).run(taskId, callId, answer);
  }

  /** The answer is kept elsewhere by now. */
  dropAnswer(taskId: string, callId: string): void {
    this.#db.writeSoon(() => {
      const sql = 'DELETE FROM placed_answers WHERE task_id = ? AND call_id = ?';
      prepared(this.#db, sql).run(taskId, callId);
    });
  }

  /** The task has ended there, and nobody asks for any of it again. */
  forget(taskId: string): void {
    this.#db.transaction(() => {
      for (const table of ['placed_work', 'placed_answers']) {
        prepared(this.#db, `DELETE FROM ${table} WHERE task_id = ?`).run(taskId);
      }
    });
  }

  #save(taskId: string, deviceId: string, { kept, orders }: PlacedWorkRow): void {
    prepared(
      this.#db,
      'INSERT OR REPLACE INTO placed_work (task_id, device_id, kept, orders_json) VALUES (?, ?, ?, ?)',
    ).run(taskId, deviceId, kept, JSON.stringify(orders));
  }
}
