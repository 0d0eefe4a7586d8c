import type { PageNames } from './pageNames.ts';

export const update = {
  status: 'amx:update:status',
  check: 'amx:update:check',
  channel: 'amx:update:channel',
  install: 'amx:update:install',
  later: 'amx:update:later',
  openReleasePage: 'amx:update:open-release',
  notes: 'amx:release-notes',
  onNotes: 'amx:release-notes',
  showNote: 'amx:release-notes:show',
} as const satisfies PageNames;
