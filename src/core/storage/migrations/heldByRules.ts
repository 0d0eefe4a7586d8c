import { columnStep, type Migration } from './migration.ts';

/** 121: an automation that only ends a task's hold sooner. */
export const heldByRules: readonly Migration[] = [
  columnStep(121, 'the task whose hold an automation ends', { schedules: { held_task: 'TEXT' } }),
];
