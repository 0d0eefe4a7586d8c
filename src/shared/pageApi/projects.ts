import type { PageNames } from './pageNames.ts';

export const projects = {
  list: 'amx:projects:list',
  rename: 'amx:projects:rename',
  tags: 'amx:projects:tags',
} as const satisfies PageNames;
