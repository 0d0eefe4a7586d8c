import type { PageNames } from './pageNames.ts';

export const runbooks = {
  folder: 'amx:runbooks:folder',
} as const satisfies PageNames;
