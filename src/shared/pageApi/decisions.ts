import type { PageNames } from './pageNames.ts';

export const decisions = {
  get: 'amx:decisions:get',
  set: 'amx:decisions:set',
  use: 'amx:decisions:use',
  setKey: 'amx:decisions:key:set',
  removeKey: 'amx:decisions:key:remove',
  onChanged: 'amx:decisions:changed',
} as const satisfies PageNames;
