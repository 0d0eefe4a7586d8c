import type { PageNames } from './pageNames.ts';

export const tasks = {
  board: 'amx:tasks:board',
  detail: 'amx:tasks:detail',
  keys: 'amx:tasks:keys',
  opened: 'amx:tasks:opened',
  search: 'amx:tasks:search',
  show: 'amx:tasks:show',
  onBoard: 'amx:tasks:board',
} as const satisfies PageNames;
