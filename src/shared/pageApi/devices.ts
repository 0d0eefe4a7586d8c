import type { PageNames } from './pageNames.ts';

export const devices = {
  join: 'amx:devices:join',
  leave: 'amx:devices:leave',
  thisMac: 'amx:devices:this-mac',
  onThisMac: 'amx:devices:this-mac',
} as const satisfies PageNames;
