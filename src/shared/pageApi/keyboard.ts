import type { PageNames } from './pageNames.ts';

export const keyboard = {
  offer: 'amx:keyboard:offer',
  offerPanelCommands: 'amx:keyboard:panels',
  record: 'amx:keyboard:record',
  onCommand: 'amx:keyboard:command',
  onNextKeys: 'amx:keyboard:next-keys',
  onRecorded: 'amx:keyboard:recorded',
} as const satisfies PageNames;
