import type { ZwModelUsage, ZwUsage } from '../../../shared/records/usage.ts';
import { Listeners } from '../../common/listeners.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, optionalNumber, type Row } from '../columns.ts';
import { prepared } from '../statements.ts';
import { accountUsage } from './placedWork.ts';

/** One call or turn whose usage was reported. */
export interface RecordedUsage {
  /** A task's id, the steerwright's, or the purpose of work outside both. */
  readonly taskId: string;
  readonly accountId?: string | undefined;
  readonly model?: { readonly provider: string; readonly id: string } | undefined;
  readonly at: number;
  readonly usage: ZwUsage;
  /** The event that told it, where that can be told again: it counts once. */
  readonly placedEvent?: string | undefined;
}

/** What an account's calls of a month came to; partial when some of them had no price. */
export interface AccountEstimate {
  readonly cost: number | null;
  readonly partial: boolean;
}

/** The usage ledger: what each call or turn used and cost. A count nobody told stays empty. */
export class UsageStore {
  readonly #db: AppDatabase;
  readonly #recorded = new Listeners<[used: RecordedUsage]>();

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** Hears of each call as it is recorded. */
  get onRecord() {
    return this.#recorded.subscribe;
  }

  /** Adds a row, or one for each model where a turn's usage tells what each of several used; later if it can't be now. */
  record(used: RecordedUsage): void {
    const { taskId, accountId, model, at, usage, placedEvent } = used;
    if (placedEvent !== undefined && this.#holds(placedEvent)) return;
    const shares: readonly (ZwUsage | ZwModelUsage)[] = usage.models?.length ? usage.models : [usage];
    this.#db.writeSoon(() => {
      for (const [place, share] of shares.entries()) {
        prepared(
          this.#db,
          `INSERT INTO usage_records (task_id, account_id, provider, model, at,
            input, output, cache_read, cache_write, reasoning, cost, cost_source, placed_event)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
        ).run(
          taskId,
          accountId ?? null,
          model?.provider ?? null,
          'model' in share ? share.model : (model?.id ?? null),
          at,
          share.input ?? null,
          share.output ?? null,
          share.cacheRead ?? null,
          share.cacheWrite ?? null,
          share.reasoning ?? null,
          share.cost ?? null,
          share.costSource ?? null,
          placedEvent === undefined ? null : `${placedEvent}/${place}`,
        );
      }
    });
    this.#recorded.tell(used);
  }

  /** Whether an event that is told again was counted before. */
  #holds(placedEvent: string): boolean {
    const sql = 'SELECT 1 FROM usage_records WHERE placed_event = ?';
    return prepared(this.#db, sql).get(`${placedEvent}/0`) !== undefined;
  }

  /** The task's rows as saved, the oldest first. */
  byTask(taskId: string): readonly Row[] {
    return prepared(this.#db, 'SELECT * FROM usage_records WHERE task_id = ? ORDER BY id').all(taskId);
  }

  /** What was used on an account after one moment and up to another, as prices of allowances count it. */
  usedOn(accountId: string, after: number, until: number): number {
    return accountUsage(this.#db, { accountId, after, until });
  }

  /** The estimate for the calendar month, on this computer's clock, that the moment lies in. */
  monthlyAccountEstimate(accountId: string, provider: string, moment: number): AccountEstimate {
    const day = new Date(moment);
    const row = prepared(
      this.#db,
      `SELECT sum(cost) AS cost, count(*) - count(cost) AS unpriced FROM usage_records
      WHERE account_id = ? AND provider = ? AND at >= ? AND at < ?`,
    ).get(
      accountId,
      provider,
      new Date(day.getFullYear(), day.getMonth(), 1).getTime(),
      new Date(day.getFullYear(), day.getMonth() + 1, 1).getTime(),
    );
    return {
      cost: (row && optionalNumber(row, 'cost')) ?? null,
      partial: row !== undefined && numberColumn(row, 'unpriced') > 0,
    };
  }
}
