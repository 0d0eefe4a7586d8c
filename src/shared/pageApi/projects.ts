import type { PageNames } from './pageNames.ts';

export const projects = {
  list: 'amx:projects:list',
  rename: 'amx:projects:rename',
  tags: 'amx:projects:tags',
  getTagCheck: 'amx:projects:tag-check:get',
  tagCheck: 'amx:projects:tag-check',
  onTagCheck: 'amx:projects:tag-check',
} as const satisfies PageNames;
