import type { PageNames } from './pageNames.ts';

export const usage = {
  summary: 'amx:usage:summary',
  taskCosts: 'amx:usage:task-costs',
  tasks: 'amx:usage:tasks',
} as const satisfies PageNames;
