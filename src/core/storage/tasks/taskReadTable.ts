// Waits for the readers of an earlier release's saved data.

import type { AppDatabase } from '../appDatabase.ts';

/** Where a reader of saved data of any age finds whole tasks: both have the same columns. */
export function taskReadTable(db: AppDatabase): 'task_records' | 'tasks' {
  const view = db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'view' AND name = 'task_records'").get();
  return view === undefined ? 'tasks' : 'task_records';
}
