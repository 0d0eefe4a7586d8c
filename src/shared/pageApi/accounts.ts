import type { PageNames } from './pageNames.ts';

export const accounts = {
  add: 'amx:accounts:add',
  disconnect: 'amx:accounts:disconnect',
  enable: 'amx:accounts:enable',
  keepGoingOnCredits: 'amx:accounts:keep-going-on-credits',
  list: 'amx:accounts:list',
  prefer: 'amx:accounts:prefer',
  providers: 'amx:accounts:providers',
  rename: 'amx:accounts:rename',
  signIn: 'amx:accounts:sign-in',
} as const satisfies PageNames;
