/*
 * Logs the clicks that moved tasks and reads them back from a given time on. Rows are only added
 * and read here, through prepared statements on the shared handle.
 */
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { textOrNull } from './savedFields.ts';

/** A click of the captain on a task's card that moved the task. */
export interface TaskCardClick {
  readonly taskId: string;
  /** What the click asked for, such as "start-task". */
  readonly operation: string;
  readonly cardId: string | null;
  readonly at: number;
}

export class TaskCardClickStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  add({ taskId, operation, cardId, at }: TaskCardClick): void {
    const sql = 'INSERT INTO task_card_clicks (task_id, operation, card_id, at) VALUES (?, ?, ?, ?)';
    prepared(this.#db, sql).run(taskId, operation, cardId, at);
  }

  /**
   * Includes clicks made at exactly `at`, oldest first, with the id settling the order of equal
   * times: since 100, clicks at 99, 100 and 100 give the last two as they were numbered.
   */
  since(at: number): readonly TaskCardClick[] {
    return prepared(this.#db, 'SELECT * FROM task_card_clicks WHERE at >= ? ORDER BY at, id')
      .all(at)
      .map((row) => ({
        taskId: textColumn(row, 'task_id'),
        operation: textColumn(row, 'operation'),
        cardId: textOrNull(row, 'card_id'),
        at: numberColumn(row, 'at'),
      }));
  }
}
