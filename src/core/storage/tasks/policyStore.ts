import { SHAPE_FIELDS_BY_OWNER, type WorkShape } from '../../../shared/records/workShape.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { prepared } from '../statements.ts';
import { columnValue } from './savedFields.ts';

/** What a task's own policies ask, a column for each. */
export class TaskPolicyStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** Writes the given asks; one given as undefined is taken away. Answers whether anything changed. */
  patch(taskId: string, asks: Partial<WorkShape>): boolean {
    let changed = false;
    for (const field of SHAPE_FIELDS_BY_OWNER.policy) {
      if (!Object.hasOwn(asks, field)) continue;
      prepared(this.#db, 'INSERT OR IGNORE INTO task_policies (task_id) VALUES (?)').run(taskId);
      const sql = `UPDATE task_policies SET ${field} = ?1 WHERE task_id = ?2 AND ${field} IS NOT ?1`;
      if (prepared(this.#db, sql).run(columnValue(asks[field]), taskId).changes > 0) changed = true;
    }
    return changed;
  }

  /** Rises with every change of the policies, and with every wish to be asked first. */
  revision(taskId: string): number {
    return this.#counted(taskId, 'revision');
  }

  /** Rises with every wish to be asked first, and with nothing else. */
  generation(taskId: string): number {
    return this.#counted(taskId, 'generation');
  }

  raiseRevision(taskId: string, { asksFirst }: { readonly asksFirst: boolean }): void {
    const sql = `INSERT INTO task_policies (task_id, revision, generation) VALUES (?1, 1, ?2)
      ON CONFLICT (task_id) DO UPDATE SET revision = revision + 1, generation = generation + ?2`;
    prepared(this.#db, sql).run(taskId, Number(asksFirst));
  }

  #counted(taskId: string, count: 'revision' | 'generation'): number {
    const sql = `SELECT ${count} FROM task_policies WHERE task_id = ?`;
    return Number(prepared(this.#db, sql).get(taskId)?.[count] ?? 0);
  }
}
