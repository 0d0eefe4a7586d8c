import { ASK_EVENT } from '../predicates.ts';
import { columnStep, type Migration, sqlStep } from './migration.ts';

/** From 108: what was said when a task closed, and a task's own way to the messages and tasks that named it. */
export const closingsAndAsks: readonly Migration[] = [
  columnStep(108, 'what was said and read when a task closed', { tasks: { closing_json: 'TEXT' } }),
  sqlStep(
    109,
    "the captain's messages that reached a task",
    `CREATE INDEX IF NOT EXISTS task_events_asked ON task_events (task_id, id) WHERE ${ASK_EVENT}`,
  ),
  sqlStep(
    110,
    'the tasks that a card, or anything else that is no task, is named on',
    'CREATE INDEX IF NOT EXISTS task_references_named ON task_references (kind, ref) WHERE target_id IS NULL',
  ),
];
