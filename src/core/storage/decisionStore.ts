import type { AppDatabase } from './appDatabase.ts';
import { prepared } from './statements.ts';

/** Which account serves a task or the steerwright, and why. */
export interface AccountDecision {
  readonly taskId: string;
  readonly provider: string;
  /** Null when no account could. */
  readonly accountId: string | null;
  readonly reasons: readonly string[];
  readonly facts?: object;
}

/** The decisions that the app made for the captain, each with its reasons. */
export class DecisionStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;

  constructor(db: AppDatabase, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
  }

  recordAccount({ taskId, provider, accountId, reasons, facts }: AccountDecision): void {
    const at = this.#now();
    this.#db.writeSoon(() => {
      prepared(
        this.#db,
        'INSERT INTO account_decisions (at, task_id, provider, account_id, reasons_json) VALUES (?, ?, ?, ?, ?)',
      ).run(at, taskId, provider, accountId, JSON.stringify(reasons));
      prepared(
        this.#db,
        `INSERT INTO decisions (at, kind, task_id, facts_json) VALUES (?, 'account', ?, ?)`,
      ).run(at, taskId, facts === undefined ? null : JSON.stringify(facts));
    });
  }
}
