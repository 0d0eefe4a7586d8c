import type { PageNames } from './pageNames.ts';

export const repos = {
  configure: 'amx:repos:configure',
  list: 'amx:repos:list',
  move: 'amx:repos:move',
  removal: 'amx:repos:removal',
  remove: 'amx:repos:remove',
  setup: 'amx:repos:setup',
} as const satisfies PageNames;
