import { type Migration, sqlStep } from './migration.ts';

/** 117: the changes that a task merged or reviewed beside its own. */
export const reviewedChanges: readonly Migration[] = [
  sqlStep(
    117,
    'the changes that a task reviews beside its own',
    `CREATE TABLE IF NOT EXISTS reviewed_changes (task_id TEXT NOT NULL, pr_number INTEGER NOT NULL, repo_id TEXT,
      pr_url TEXT, label TEXT, receipt_json TEXT, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
      PRIMARY KEY (task_id, pr_number))`,
  ),
];
