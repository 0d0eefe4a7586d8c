import type { PageNames } from './pageNames.ts';

export const voice = {
  state: 'amx:voice:state',
  fetchModel: 'amx:voice:fetch-model',
  prepare: 'amx:voice:prepare',
  transcribe: 'amx:voice:transcribe',
  onKey: 'amx:voice:key',
  ensureModel: 'amx:voice:ensure-model',
  micAccess: 'amx:voice:mic-access',
} as const satisfies PageNames;
