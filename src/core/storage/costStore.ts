import { type CostLimit, costLimitSchema } from '../../shared/records/costLimit.ts';
import type { AppDatabase } from './appDatabase.ts';
import { jsonColumn, numberColumn, type Row, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** Whose limit it is: a task's, or a repository's for the tasks that work on it. */
export type CostScope = 'task' | 'project';

/** A task that passed its limit, and waits for the captain's word. */
export interface CostHold {
  readonly taskId: string;
  readonly spentUsd: number;
  /** The limit that it passed. */
  readonly limitUsd: number;
}

/** What tasks may cost, and those that passed it. */
export class CostStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;

  constructor(db: AppDatabase, now: () => number) {
    this.#db = db;
    this.#now = now;
  }

  limitOf(scope: CostScope, id: string): CostLimit | undefined {
    const sql = 'SELECT limit_json FROM cost_limits WHERE scope = ? AND id = ?';
    const row = prepared(this.#db, sql).get(scope, id);
    return row && jsonColumn(row, 'limit_json', costLimitSchema);
  }

  setLimit(scope: CostScope, id: string, limit: CostLimit | null): void {
    writeCostLimit(this.#db, scope, id, limit);
  }

  hold(taskId: string): CostHold | undefined {
    const row = prepared(this.#db, 'SELECT * FROM cost_holds WHERE task_id = ?').get(taskId);
    return row && readHold(row);
  }

  holds(): readonly CostHold[] {
    return prepared(this.#db, 'SELECT * FROM cost_holds ORDER BY at, task_id').all().map(readHold);
  }

  saveHold({ taskId, spentUsd, limitUsd }: CostHold): void {
    prepared(
      this.#db,
      'INSERT OR REPLACE INTO cost_holds (task_id, spent_usd, limit_usd, at) VALUES (?, ?, ?, ?)',
    ).run(taskId, spentUsd, limitUsd, this.#now());
  }

  clearHold(taskId: string): void {
    prepared(this.#db, 'DELETE FROM cost_holds WHERE task_id = ?').run(taskId);
  }

  /** In US dollars, what the task and everything under it cost so far, and how many of their calls had no price. */
  spentUnder(taskId: string): { readonly usd: number; readonly unpriced: number; readonly calls: number } {
    const row = prepared(
      this.#db,
      `WITH RECURSIVE under (id) AS (
        VALUES (?) UNION SELECT tasks.id FROM tasks JOIN under ON tasks.parent_id = under.id
      )
      SELECT total(cost) AS usd, count(*) - count(cost) AS unpriced, count(*) AS calls FROM under JOIN usage_records ON usage_records.task_id = under.id`,
    ).get(taskId);
    const amount = (name: string) => (row === undefined ? 0 : numberColumn(row, name));
    return { usd: amount('usd'), unpriced: amount('unpriced'), calls: amount('calls') };
  }
}

/** Null leaves it to whoever's limit holds then. */
export function writeCostLimit(db: AppDatabase, scope: CostScope, id: string, limit: CostLimit | null): void {
  if (limit === null) prepared(db, 'DELETE FROM cost_limits WHERE scope = ? AND id = ?').run(scope, id);
  else {
    prepared(db, 'INSERT OR REPLACE INTO cost_limits (scope, id, limit_json) VALUES (?, ?, ?)').run(
      scope,
      id,
      JSON.stringify(limit),
    );
  }
}

function readHold(row: Row): CostHold {
  return {
    taskId: textColumn(row, 'task_id'),
    spentUsd: numberColumn(row, 'spent_usd'),
    limitUsd: numberColumn(row, 'limit_usd'),
  };
}
