import type { PageNames } from './pageNames.ts';

export const secrets = {
  export: 'amx:secrets:export',
  history: 'amx:secrets:history',
} as const satisfies PageNames;
