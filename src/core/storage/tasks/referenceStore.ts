import type { TaskActor } from '../../../shared/records/task.ts';
import { REFERENCE_KIND_OF } from '../../../shared/records/workShape.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { textOrNull } from './savedFields.ts';

/** Every way in which a task names another task or thing, in the order in which they are listed. */
export const TASK_REFERENCE_KINDS = [
  ...Object.values(REFERENCE_KIND_OF),
  /** The merged task that the app filed this one after. */
  'continues',
  /** The task that took over this one's result. */
  'result-went-to',
  /** The card whose reply started this task, and the reply. */
  'started-from-card',
  'started-from-reply',
  /** The card that shows this task's answer. */
  'shown-on-card',
] as const;
export type TaskReferenceKind = (typeof TASK_REFERENCE_KINDS)[number];

export interface TaskReference {
  readonly taskId: string;
  readonly kind: string;
  /** The named task's key, or the name of a thing. */
  readonly ref: string;
  readonly targetId: string | null;
}

/** What a reference names. */
export type ReferenceTarget = Pick<TaskReference, 'ref' | 'targetId'>;

export class TaskReferenceStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  list(taskId: string): readonly TaskReference[] {
    const order: readonly string[] = TASK_REFERENCE_KINDS;
    return this.#read('WHERE task_id = ? ORDER BY rowid', taskId).toSorted(
      (one, other) => order.indexOf(one.kind) - order.indexOf(other.kind),
    );
  }

  ofKind(taskId: string, kind: TaskReferenceKind): readonly TaskReference[] {
    return this.#read('WHERE task_id = ? AND kind = ? ORDER BY rowid', taskId, kind);
  }

  /** The references of other tasks that name this one. */
  naming(targetId: string, kind: TaskReferenceKind): readonly TaskReference[] {
    return this.#read('WHERE target_id = ? AND kind = ? ORDER BY rowid', targetId, kind);
  }

  /** The references to a thing that is no task. */
  namingThing(ref: string, kind: TaskReferenceKind): readonly TaskReference[] {
    return this.#read('WHERE target_id IS NULL AND ref = ? AND kind = ? ORDER BY rowid', ref, kind);
  }

  /** Makes these the task's references of the kind. Answers whether that changed anything. */
  set(
    taskId: string,
    kind: TaskReferenceKind,
    targets: readonly ReferenceTarget[],
    actor: TaskActor,
    at: number,
  ): boolean {
    const before = this.ofKind(taskId, kind);
    const same =
      before.length === targets.length &&
      before.every(({ ref, targetId }, index) => {
        const target = targets[index];
        return target?.ref === ref && target.targetId === targetId;
      });
    if (same) return false;
    prepared(this.#db, 'DELETE FROM task_references WHERE task_id = ? AND kind = ?').run(taskId, kind);
    const sql = `INSERT OR IGNORE INTO task_references (task_id, kind, ref, target_id, actor, recorded_at)
      VALUES (?, ?, ?, ?, ?, ?)`;
    for (const { ref, targetId } of targets)
      prepared(this.#db, sql).run(taskId, kind, ref, targetId, actor, at);
    return true;
  }

  /**
   * Follows a task to its new key wherever it is named by it, also where that key stood already for no task. Answers the
   * tasks that name it.
   */
  rename(targetId: string, key: string): readonly string[] {
    const sql = 'UPDATE OR REPLACE task_references SET ref = ? WHERE target_id = ? RETURNING task_id';
    return prepared(this.#db, sql)
      .all(key, targetId)
      .map((row) => textColumn(row, 'task_id'));
  }

  #read(condition: string, ...values: readonly string[]): readonly TaskReference[] {
    const sql = `SELECT task_id, kind, ref, target_id FROM task_references ${condition}`;
    return prepared(this.#db, sql)
      .all(...values)
      .map(readReference);
  }
}

function readReference(row: Row): TaskReference {
  return {
    taskId: textColumn(row, 'task_id'),
    kind: textColumn(row, 'kind'),
    ref: textColumn(row, 'ref'),
    targetId: textOrNull(row, 'target_id'),
  };
}
