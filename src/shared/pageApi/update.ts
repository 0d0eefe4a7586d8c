import type { PageNames } from './pageNames.ts';

export const update = {
  status: 'amx:update:status',
  check: 'amx:update:check',
  channel: 'amx:update:channel',
  install: 'amx:update:install',
  later: 'amx:update:later',
  openReleasePage: 'amx:update:open-release',
} as const satisfies PageNames;
