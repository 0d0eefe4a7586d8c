import type { PageNames } from './pageNames.ts';

export const tasks = {
  board: 'amx:tasks:board',
  call: 'amx:tasks:call',
  crewCounts: 'amx:crew:counts',
  detail: 'amx:tasks:detail',
  keys: 'amx:tasks:keys',
  liveText: 'amx:tasks:live-text',
  opened: 'amx:tasks:opened',
  origin: 'amx:tasks:origin',
  search: 'amx:tasks:search',
  show: 'amx:tasks:show',
  transcript: 'amx:tasks:transcript',
  onBoard: 'amx:tasks:board',
} as const satisfies PageNames;
