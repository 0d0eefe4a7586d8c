import type { PageNames } from './pageNames.ts';

export const presence = {
  get: 'amx:presence:get',
  set: 'amx:presence:set',
} as const satisfies PageNames;
