import type { AppDatabase } from '../appDatabase.ts';
import { prepared } from '../statements.ts';
import { numberOrNull, textOrNull } from './savedFields.ts';

/** What is said of a task beside its own record. */
export interface TaskFilingFacts {
  /** Why a crewmate filed it. */
  readonly why: string | null;
  /** What the steerwright made of it. */
  readonly verdict: string | null;
  /** When the captain first opened its record. */
  readonly openedAt: number | null;
}

const COLUMNS = { why: 'why', verdict: 'verdict', openedAt: 'opened_at' } as const;

export class TaskFilingStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  get(taskId: string): TaskFilingFacts | undefined {
    const row = prepared(this.#db, 'SELECT * FROM task_filings WHERE task_id = ?').get(taskId);
    return (
      row && {
        why: textOrNull(row, 'why'),
        verdict: textOrNull(row, 'verdict'),
        openedAt: numberOrNull(row, 'opened_at'),
      }
    );
  }

  set<Field extends keyof TaskFilingFacts>(
    taskId: string,
    field: Field,
    value: TaskFilingFacts[Field],
  ): void {
    const column = COLUMNS[field];
    const sql = `INSERT INTO task_filings (task_id, ${column}) VALUES (?, ?)
      ON CONFLICT (task_id) DO UPDATE SET ${column} = excluded.${column}`;
    prepared(this.#db, sql).run(taskId, value);
  }
}
