import type { AppDatabase } from '../appDatabase.ts';
import { textColumn } from '../columns.ts';
import { DELIVERY_TABLES, SHAPE_TABLES } from '../migrations/subRecords.ts';
import { prepared } from '../statements.ts';

/** Everything beside a task's own row that goes with it, each with the columns that name the task. */
const BELONGINGS: Readonly<Record<string, readonly string[]>> = {
  task_specifications: ['task_id'],
  task_executions: ['task_id'],
  task_policies: ['task_id'],
  task_references: ['task_id'],
  task_tags: ['task_id'],
  task_origins: ['task_id'],
  task_card_clicks: ['task_id'],
  task_filings: ['task_id'],
  task_unread_texts: ['task_id'],
  task_sessions: ['task_id'],
  task_session_observations: ['task_id'],
  changes: ['task_id'],
  change_versions: ['task_id'],
  reviewed_changes: ['task_id'],
  task_links: ['from_id', 'to_id'],
  task_event_concerns: ['task_id', 'via_task_id'],
  ...Object.fromEntries(
    [...Object.values(SHAPE_TABLES), ...Object.values(DELIVERY_TABLES)].map((table) => [table, ['task_id']]),
  ),
};

/** The same, for whoever takes all of a task's records along. */
export const EVERY_BELONGING = Object.keys(BELONGINGS);

/** Removes one task as if it had never been filed; its number is not given again. */
export function removeTask(db: AppDatabase, id: string): void {
  for (const [table, columns] of Object.entries(BELONGINGS)) {
    for (const column of columns) prepared(db, `DELETE FROM ${table} WHERE ${column} = ?`).run(id);
  }
  const concerns =
    'DELETE FROM task_event_concerns WHERE event_id IN (SELECT id FROM task_events WHERE task_id = ?)';
  prepared(db, concerns).run(id);
  prepared(db, 'DELETE FROM task_events WHERE task_id = ?').run(id);
  prepared(db, 'UPDATE captain_asks SET task_id = NULL WHERE task_id = ?').run(id);
  prepared(db, 'DELETE FROM tasks WHERE id = ?').run(id);
}

/** Removes every task and every message of the captain; answers the tasks' ids. */
export function removeEveryTask(db: AppDatabase): readonly string[] {
  for (const table of [...Object.keys(BELONGINGS), 'task_events', 'captain_asks']) {
    prepared(db, `DELETE FROM ${table}`).run();
  }
  return prepared(db, 'DELETE FROM tasks RETURNING id')
    .all()
    .map((row) => textColumn(row, 'id'));
}
