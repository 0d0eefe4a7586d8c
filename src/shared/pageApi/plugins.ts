import type { PageNames } from './pageNames.ts';

export const plugins = {
  askAbout: 'amx:plugins:ask',
  askAgain: 'amx:plugins:ask-again',
  callIntegration: 'amx:plugins:integration-call',
  changeSetting: 'amx:plugins:settings:change',
  currentSettings: 'amx:plugins:settings:current',
  db: 'amx:plugins:db',
  fetch: 'amx:plugins:fetch',
  files: 'amx:plugins:files',
  invoke: 'amx:plugins:invoke',
  list: 'amx:plugins:list',
  mountFrame: 'amx:frames:mount',
  noteMounts: 'amx:plugins:mounts',
  remove: 'amx:plugins:remove',
  retry: 'amx:plugins:retry',
  showIntegration: 'amx:plugins:integration-show',
  sql: 'amx:plugins:sql',
  unmountFrame: 'amx:frames:unmount',
  onDb: 'amx:plugins:db',
  onSnapshot: 'amx:plugins:list',
} as const satisfies PageNames;
