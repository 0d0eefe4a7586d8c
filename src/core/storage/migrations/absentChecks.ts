import { columnStep, type Migration } from './migration.ts';

/** 118: whose task said, at which version, that a project runs no checks. */
export const absentChecks: readonly Migration[] = [
  columnStep(118, 'who said that a project runs no checks', { repos: { no_checks_by: 'TEXT' } }),
];
