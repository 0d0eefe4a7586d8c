import type { ToolObservation } from '../session/contract.ts';
import type { AppDatabase } from './appDatabase.ts';
import { numberColumn, optionalNumber } from './columns.ts';
import { prepared } from './statements.ts';

/** How often a task's crewmate has made the same call in a row, each time with the same result. */
export interface CallStreak {
  readonly tool: string;
  readonly count: number;
  readonly failures: number;
  /** Of these nobody says whether they failed. */
  readonly unknown: number;
  readonly isNoticed: boolean;
}

/** The newest row of equal calls of each task, over restarts. */
export class ToolRepetitions {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /**
   * Counts more calls, once the record can take that, and hands over the row that the last one stands in; what `isNews` then
   * is told once for the whole row. Any other call, and a pause longer than `withinMs`, begins a new one.
   */
  add(
    taskId: string,
    facts: readonly ToolObservation[],
    { at, withinMs }: { readonly at: number; readonly withinMs: number },
    isNews: (streak: CallStreak) => boolean,
  ): void {
    this.#db.writeSoon(() => {
      this.#db.transaction(() => {
        const streak = facts.map((fact) => this.#addOne(taskId, fact, at, withinMs)).at(-1);
        if (!streak || !isNews(streak)) return;
        prepared(this.#db, 'UPDATE tool_repetitions SET noticed_at = ? WHERE task_id = ?').run(at, taskId);
      });
    });
  }

  forget(taskId: string): void {
    const sql = 'DELETE FROM tool_repetitions WHERE task_id = ?';
    this.#db.writeSoon(() => void prepared(this.#db, sql).run(taskId));
  }

  #addOne(taskId: string, fact: ToolObservation, at: number, withinMs: number): CallStreak | undefined {
    const { toolName, operation, result, failed } = fact;
    const where = 'task_id = ? AND NOT (operation = ? AND result = ? AND last_at >= ?)';
    prepared(this.#db, `DELETE FROM tool_repetitions WHERE ${where}`).run(
      ...[taskId, operation, result, at - withinMs],
    );
    const sql = `INSERT INTO tool_repetitions
        (task_id, tool, operation, result, completions, failures, unknown, last_at) VALUES (?, ?, ?, ?, 1, ?, ?, ?)
      ON CONFLICT DO UPDATE SET completions = completions + 1, failures = failures + excluded.failures,
        unknown = unknown + excluded.unknown, last_at = excluded.last_at
      RETURNING completions, failures, unknown, noticed_at`;
    const row = prepared(this.#db, sql).get(
      ...[taskId, toolName, operation, result, Number(failed === true), Number(failed === undefined), at],
    );
    return (
      row && {
        tool: toolName,
        count: numberColumn(row, 'completions'),
        failures: numberColumn(row, 'failures'),
        unknown: numberColumn(row, 'unknown'),
        isNoticed: optionalNumber(row, 'noticed_at') !== undefined,
      }
    );
  }
}
