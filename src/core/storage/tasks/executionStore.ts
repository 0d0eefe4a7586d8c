/*
 * Saves the working facts of a task in `task_executions`, one row for each task, made when first
 * needed. Ordinary fields go through `patch`, while the start attempt has its own reader and
 * writer, so neither way of writing overwrites the other's columns.
 */
import { z } from 'zod';
import { type StartAttempt, startAttemptSchema, type TaskRecord } from '../../../shared/records/task.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { jsonColumn, textColumn } from '../columns.ts';
import { START_UNDER_WAY } from '../predicates.ts';
import { prepared } from '../statements.ts';
import { columnValue, type SavedValue, updateRow } from './savedFields.ts';

/** A saved record whose fields belong to the area that writes it. */
export const recordSchema = z.looseObject({});

/**
 * Decides both what `patch` accepts and where it goes. `start_attempt` is left out, so a patch
 * can't touch it.
 */
const EXECUTION_COLUMNS = {
  repoDir: 'repo_dir',
  worktreeDir: 'worktree_dir',
  branch: 'branch',
  workspaceState: 'workspace_state',
  assignee: 'assignee',
  model: 'model',
  accountId: 'account_id',
  sessionFile: 'session_file',
  placement: 'placement_json',
  builtOn: 'built_on_json',
  startNotice: 'start_notice',
  idleSince: 'idle_since',
  recoveryRung: 'recovery_rung',
  recoveryCount: 'recovery_count',
  recoveryAt: 'recovery_at',
} as const satisfies Partial<Record<keyof TaskRecord, string>>;

export type ExecutionFields = Pick<TaskRecord, keyof typeof EXECUTION_COLUMNS>;

/** Where and by whom a task is worked on. A task has no row before its first such fact. */
export class TaskExecutionStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  patch(taskId: string, patch: Partial<ExecutionFields>): void {
    // A patch that names none of these columns must not leave an empty row behind. A key counts
    // even when its value is undefined.
    if (!Object.keys(patch).some((field) => Object.hasOwn(EXECUTION_COLUMNS, field))) return;
    const fields: Readonly<Record<string, SavedValue>> = patch;
    // The update needs a row to find; where one exists, this insert does nothing and its facts
    // stay.
    prepared(this.#db, 'INSERT OR IGNORE INTO task_executions (task_id) VALUES (?)').run(taskId);
    updateRow(this.#db, 'task_executions', { column: 'task_id', value: taskId }, EXECUTION_COLUMNS, fields);
  }
  /**
   * Gives undefined for a task that has no row yet.
   */
  startAttempt(taskId: string): StartAttempt | undefined {
    const row = prepared(this.#db, 'SELECT start_attempt FROM task_executions WHERE task_id = ?').get(taskId);
    return row && jsonColumn(row, 'start_attempt', startAttemptSchema);
  }

  setStartAttempt(taskId: string, attempt: StartAttempt | null): void {
    // Makes the row if there is none, and otherwise replaces the attempt alone, leaving the other
    // facts as they were.
    const sql = `INSERT INTO task_executions (task_id, start_attempt) VALUES (?, ?)
      ON CONFLICT (task_id) DO UPDATE SET start_attempt = excluded.start_attempt`;
    prepared(this.#db, sql).run(taskId, columnValue(attempt));
  }

  /** The tasks with a start under way. */
  startAttemptIds(): readonly string[] {
    const sql = `SELECT task_id FROM task_executions WHERE ${START_UNDER_WAY} ORDER BY task_id`;
    return prepared(this.#db, sql)
      .all()
      .map((row) => textColumn(row, 'task_id'));
  }
}
