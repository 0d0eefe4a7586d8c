import type { PageNames } from './pageNames.ts';

export const devices = {
  invite: 'amx:devices:invite',
  join: 'amx:devices:join',
  leave: 'amx:devices:leave',
  list: 'amx:devices:list',
  nearby: 'amx:devices:nearby',
  remove: 'amx:devices:remove',
  runsOn: 'amx:devices:runs-on',
  stopInvite: 'amx:devices:stop-invite',
  thisMac: 'amx:devices:this-mac',
  onList: 'amx:devices:list',
  onNearby: 'amx:devices:nearby',
  onThisMac: 'amx:devices:this-mac',
} as const satisfies PageNames;
