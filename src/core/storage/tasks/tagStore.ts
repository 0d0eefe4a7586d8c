import { TAG_SETTERS, type TagSetter } from '../../../shared/records/taskTags.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { knownWord, numberOrNull } from './savedFields.ts';

/** Whether a task carries a tag, and who said so. */
export interface TaskTagRow {
  readonly taskId: string;
  readonly tagId: string;
  readonly on: boolean;
  readonly by: TagSetter;
  /** The revision of the tag's description that a decision model judged by; null for everyone else. */
  readonly revision: number | null;
  readonly at: number;
}

export class TaskTagStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** The task's rows by tag. */
  rowsOf(taskId: string): ReadonlyMap<string, TaskTagRow> {
    const rows = prepared(this.#db, 'SELECT * FROM task_tags WHERE task_id = ?').all(taskId);
    return new Map(
      rows.map((row) => {
        const tagId = textColumn(row, 'tag_id');
        return [
          tagId,
          {
            taskId,
            tagId,
            on: row.state === 'on',
            by: knownWord(TAG_SETTERS, row, 'set_by') ?? 'captain',
            revision: numberOrNull(row, 'revision'),
            at: numberColumn(row, 'at'),
          },
        ];
      }),
    );
  }

  /**
   * The tasks filed after a moment, the oldest first, that no decision model judged and whose project has a tag that
   * nobody set on them.
   */
  unjudgedSince(at: number): readonly string[] {
    const sql = `SELECT id FROM tasks task WHERE created_at > ? AND kind = 'work'
      AND NOT EXISTS (SELECT 1 FROM task_tags WHERE task_id = task.id AND set_by = 'decision')
      AND EXISTS (SELECT 1 FROM project_tags tag WHERE tag.project_id = task.project_id
        AND NOT EXISTS (SELECT 1 FROM task_tags WHERE task_id = task.id AND tag_id = tag.id))
      ORDER BY created_at, seq`;
    return prepared(this.#db, sql)
      .all(at)
      .map((row) => textColumn(row, 'id'));
  }

  /** When the newest of the tasks that can carry tags was filed. */
  lastFiledAt(): number | undefined {
    const row = prepared(this.#db, "SELECT max(created_at) AS at FROM tasks WHERE kind = 'work'").get();
    return (row && numberOrNull(row, 'at')) ?? undefined;
  }

  set({ taskId, tagId, on, by, revision, at }: TaskTagRow): void {
    const sql = `INSERT OR REPLACE INTO task_tags (task_id, tag_id, state, set_by, revision, at)
      VALUES (?, ?, ?, ?, ?, ?)`;
    prepared(this.#db, sql).run(taskId, tagId, on ? 'on' : 'off', by, revision, at);
  }

  /** Forgets every tag of a task. Answers whether it had any. */
  dropTask(taskId: string): boolean {
    return prepared(this.#db, 'DELETE FROM task_tags WHERE task_id = ?').run(taskId).changes > 0;
  }

  /** Forgets a tag on every task. Answers the tasks that carried it. */
  dropTag(tagId: string): readonly string[] {
    const rows = prepared(this.#db, 'DELETE FROM task_tags WHERE tag_id = ? RETURNING task_id, state').all(
      tagId,
    );
    return rows.filter((row) => row.state === 'on').map((row) => textColumn(row, 'task_id'));
  }
}
