import type { PageNames } from './pageNames.ts';

export const voice = {
  ensureModel: 'amx:voice:ensure-model',
  micAccess: 'amx:voice:mic-access',
} as const satisfies PageNames;
