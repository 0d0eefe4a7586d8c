import { type Migration, sqlStep } from './migration.ts';

/** 114: why a crewmate filed a task, what the steerwright made of it, and when the captain first looked at it. */
export const filings: readonly Migration[] = [
  sqlStep(
    114,
    'what is said of filed work',
    `CREATE TABLE IF NOT EXISTS task_filings (
      task_id TEXT PRIMARY KEY,
      why TEXT,
      verdict TEXT,
      opened_at INTEGER
    )`,
  ),
];
