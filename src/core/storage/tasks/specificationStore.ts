import type { TaskRecord } from '../../../shared/records/task.ts';
import { intentFromWire, intentToWire, wireIntentSchema } from '../../../shared/records/taskIntent.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { textOrNull } from './savedFields.ts';

/** What a task is asked to do. */
export type TaskSpecification = Pick<TaskRecord, 'goal' | 'prompt' | 'intent'>;

/** Specifications are never changed once saved: an edit saves the next one, and the task's row names it. */
export class TaskSpecificationStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** The task's current specification. */
  get(taskId: string): TaskSpecification {
    const sql = `SELECT goal, prompt, intent_json FROM task_specifications
      WHERE id = (SELECT specification_id FROM tasks WHERE id = ?)`;
    const row = prepared(this.#db, sql).get(taskId);
    return row === undefined
      ? { goal: null, prompt: '', intent: null }
      : { goal: textOrNull(row, 'goal'), prompt: textColumn(row, 'prompt'), intent: savedIntentOf(row) };
  }

  /** Answers the number under which it is saved. */
  save(taskId: string, { goal, prompt, intent }: TaskSpecification, at: number): number {
    const sql = `INSERT INTO task_specifications (task_id, goal, prompt, intent_json, created_at)
      VALUES (?, ?, ?, ?, ?)`;
    const saved = intent && JSON.stringify(intentToWire(intent));
    return Number(prepared(this.#db, sql).run(taskId, goal, prompt, saved, at).lastInsertRowid);
  }
}

export function savedIntentOf(row: Row): TaskRecord['intent'] {
  const saved = jsonColumn(row, 'intent_json', wireIntentSchema);
  return saved === undefined ? null : intentFromWire(saved);
}
