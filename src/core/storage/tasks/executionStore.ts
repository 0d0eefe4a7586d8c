import { z } from 'zod';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { prepared } from '../statements.ts';
import { type SavedValue, updateRow } from './savedFields.ts';

/** A saved record whose fields belong to the area that writes it. */
export const recordSchema = z.looseObject({});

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
    if (!Object.keys(patch).some((field) => Object.hasOwn(EXECUTION_COLUMNS, field))) return;
    const fields: Readonly<Record<string, SavedValue>> = patch;
    prepared(this.#db, 'INSERT OR IGNORE INTO task_executions (task_id) VALUES (?)').run(taskId);
    updateRow(this.#db, 'task_executions', { column: 'task_id', value: taskId }, EXECUTION_COLUMNS, fields);
  }
}
