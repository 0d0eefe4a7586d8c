import { numberColumn, textColumn } from '../columns.ts';
import { prepared, type StatementSource } from '../statements.ts';
import { STEERWRIGHT_USAGE } from './amountColumns.ts';

/** Tasks that run, with the account that was last chosen for each. */
export interface PlacedTask {
  readonly taskId: string;
  readonly accountId: string;
}

/** What one task used on an account. */
export interface UsageSample {
  readonly accountId: string;
  readonly used: number;
}

/** What is known of work that is placed already. */
export interface PlacedWorkFacts {
  readonly work: PlacedTask[];
  readonly samples: UsageSample[];
}

export interface PlacedWorkQuery {
  /** Usage from before then says nothing of the work of today. */
  readonly since: number;
}

/** Tokens by what they weigh in an allowance: a word that is written counts for more than one that was read before. */
const USED = 'total(input) + 5 * total(output) + 0.1 * total(cache_read) + 1.25 * total(cache_write)';

export function placedWork(db: StatementSource, { since }: PlacedWorkQuery): PlacedWorkFacts {
  const work = prepared(
    db,
    `SELECT task.id, decision.account_id FROM tasks task JOIN account_decisions decision
      ON decision.id = (SELECT max(id) FROM account_decisions WHERE task_id = task.id)
    WHERE task.status = 'active' AND task.activity IN ('starting', 'running')
      AND decision.account_id IS NOT NULL`,
  ).all();
  const samples = prepared(
    db,
    `SELECT account_id, ${USED} AS used FROM usage_records
    WHERE at >= ? AND account_id IS NOT NULL AND task_id <> '${STEERWRIGHT_USAGE}'
    GROUP BY account_id, task_id HAVING used > 0`,
  ).all(since);
  return {
    work: work.map((row) => ({ taskId: textColumn(row, 'id'), accountId: textColumn(row, 'account_id') })),
    samples: samples.map((row) => ({
      accountId: textColumn(row, 'account_id'),
      used: numberColumn(row, 'used'),
    })),
  };
}

/** What was used on an account after one moment and up to another. */
export function accountUsage(
  db: StatementSource,
  { accountId, after, until }: { readonly accountId: string; readonly after: number; readonly until: number },
): number {
  const row = prepared(
    db,
    `SELECT ${USED} AS used FROM usage_records WHERE account_id = ? AND at > ? AND at <= ?`,
  ).get(accountId, after, until);
  return row === undefined ? 0 : numberColumn(row, 'used');
}
