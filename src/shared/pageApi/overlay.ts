import type { PageNames } from './pageNames.ts';

export const overlay = {
  open: 'amx:overlay:open',
  start: 'amx:overlay:start',
  keep: 'amx:overlay:keep',
  onReturned: 'amx:overlay:returned',
} as const satisfies PageNames;
