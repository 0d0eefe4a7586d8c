import type { PageNames } from './pageNames.ts';

export const feed = {
  recent: 'amx:feed:recent',
} as const satisfies PageNames;
