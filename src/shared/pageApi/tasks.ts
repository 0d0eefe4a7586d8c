import type { PageNames } from './pageNames.ts';

export const tasks = {
  show: 'amx:tasks:show',
} as const satisfies PageNames;
