import type { PageNames } from './pageNames.ts';

export const plugins = {
  mountFrame: 'amx:frames:mount',
  sql: 'amx:plugins:sql',
  unmountFrame: 'amx:frames:unmount',
} as const satisfies PageNames;
