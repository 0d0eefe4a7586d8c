import type { PageNames } from './pageNames.ts';

export const automation = {
  list: 'amx:automation:list',
  save: 'amx:automation:save',
  remove: 'amx:automation:delete',
  setState: 'amx:automation:state',
  pauseAll: 'amx:automation:pause-all',
  preview: 'amx:automation:preview',
  runs: 'amx:automation:runs',
  notes: 'amx:automation:notes',
  setNotes: 'amx:automation:notes:set',
  kept: 'amx:automation:kept',
  checkKept: 'amx:automation:kept-check',
  removeKept: 'amx:automation:kept-remove',
  forgetKept: 'amx:automation:kept-forget',
  onChanged: 'amx:automation:changed',
} as const satisfies PageNames;
