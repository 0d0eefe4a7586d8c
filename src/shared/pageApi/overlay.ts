import type { PageNames } from './pageNames.ts';

export const overlay = {
  start: 'amx:overlay:start',
} as const satisfies PageNames;
