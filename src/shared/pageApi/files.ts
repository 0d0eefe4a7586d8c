import type { PageNames } from './pageNames.ts';

export const files = {
  choose: 'amx:files:choose',
  place: 'amx:files:place',
} as const satisfies PageNames;
