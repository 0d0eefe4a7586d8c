import type { PageNames } from './pageNames.ts';

export const accounts = {
  add: 'amx:accounts:add',
  custom: {
    check: 'amx:accounts:custom:check',
    file: 'amx:accounts:custom:file',
    list: 'amx:accounts:custom:list',
    models: 'amx:accounts:custom:models',
    prepare: 'amx:accounts:custom:prepare',
    recheck: 'amx:accounts:custom:recheck',
    review: 'amx:accounts:custom:review',
    save: 'amx:accounts:custom:save',
    setFile: 'amx:accounts:custom:file:set',
  },
  disconnect: 'amx:accounts:disconnect',
  enable: 'amx:accounts:enable',
  keepGoingOnCredits: 'amx:accounts:keep-going-on-credits',
  list: 'amx:accounts:list',
  prefer: 'amx:accounts:prefer',
  providers: 'amx:accounts:providers',
  rename: 'amx:accounts:rename',
  signIn: 'amx:accounts:sign-in',
  redeemSavedReset: 'amx:accounts:use-saved-reset',
  setUseSavedResets: 'amx:accounts:use-saved-resets',
} as const satisfies PageNames;
