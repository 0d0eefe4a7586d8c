import type { PageNames } from './pageNames.ts';

export const integrations = {
  add: 'amx:integrations:add',
  cancelSignIn: 'amx:integrations:cancel-sign-in',
  check: 'amx:integrations:check',
  configure: 'amx:integrations:configure',
  keepClient: 'amx:integrations:keep-client',
  deleteOutside: 'amx:integrations:delete-outside',
  openSignInPage: 'amx:integrations:open-sign-in-page',
  remove: 'amx:integrations:remove',
  setRule: 'amx:integrations:rule',
  signIn: 'amx:integrations:sign-in',
  view: 'amx:integrations:view',
  onChanged: 'amx:integrations',
} as const satisfies PageNames;
