import type { PageNames } from './pageNames.ts';

export const tasks = {
  board: 'amx:tasks:board',
  keys: 'amx:tasks:keys',
  show: 'amx:tasks:show',
  onBoard: 'amx:tasks:board',
} as const satisfies PageNames;
