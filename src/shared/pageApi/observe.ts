import type { PageNames } from './pageNames.ts';

export const observe = {
  enabled: 'amx:observe:enabled',
  sessions: 'amx:observe:sessions',
  session: 'amx:observe:session',
  live: 'amx:observe:live',
} as const satisfies PageNames;
