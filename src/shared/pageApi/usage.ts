import type { PageNames } from './pageNames.ts';

export const usage = {
  getConnection: 'amx:usage:connection:get',
  saveConnection: 'amx:usage:connection:save',
  removeConnection: 'amx:usage:connection:remove',
  summary: 'amx:usage:summary',
  taskCosts: 'amx:usage:task-costs',
  tasks: 'amx:usage:tasks',
} as const satisfies PageNames;
