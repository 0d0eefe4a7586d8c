import { columnStep, type Migration } from './migration.ts';

/** 111: an Activity line names its task by id, so that it shows the key that the task has now. */
export const activityTasks: readonly Migration[] = [
  columnStep(111, 'the task that an Activity line speaks of', { activity_lines: { task_id: 'TEXT' } }),
];
