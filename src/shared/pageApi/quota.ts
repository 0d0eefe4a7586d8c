import type { PageNames } from './pageNames.ts';

export const quota = {
  refresh: 'amx:quota:refresh',
  snapshot: 'amx:quota:snapshot',
  onSnapshot: 'amx:quota',
} as const satisfies PageNames;
