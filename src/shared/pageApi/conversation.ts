import type { PageNames } from './pageNames.ts';

export const conversation = {
  lastTurn: 'amx:conversation:last-turn',
  send: 'amx:converse',
  state: 'amx:conversation:state',
  takeBack: 'amx:conversation:take-back',
  thread: 'amx:conversation:thread',
} as const satisfies PageNames;
