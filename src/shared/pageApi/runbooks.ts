import type { PageNames } from './pageNames.ts';

export const runbooks = {
  folder: 'amx:runbooks:folder',
  copy: 'amx:runbooks:copy',
  list: 'amx:settings:runbooks:get',
  turn: 'amx:settings:runbooks:set',
  onChanged: 'amx:runbooks:changed',
} as const satisfies PageNames;
