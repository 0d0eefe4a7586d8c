import type { PageNames } from './pageNames.ts';

export const keyboard = {
  offer: 'amx:keyboard:offer',
  record: 'amx:keyboard:record',
  onCommand: 'amx:keyboard:command',
  onNextKeys: 'amx:keyboard:next-keys',
  onRecorded: 'amx:keyboard:recorded',
} as const satisfies PageNames;
