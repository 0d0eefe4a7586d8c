import { columnStep, type Migration } from './migration.ts';

/** 113: a wish to be asked first is counted apart from other changes of a task's policies. */
export const cancellations: readonly Migration[] = [
  columnStep(113, 'how often a task was told to ask first', {
    task_policies: { generation: 'INTEGER NOT NULL DEFAULT 0' },
  }),
];
