import type { PageNames } from './pageNames.ts';

export const browser = {
  allowPrivateSite: 'amx:browser:private-site-allow',
  ask: 'amx:browser:ask',
  files: 'amx:browser:files',
  input: 'amx:browser:input',
  privateSites: 'amx:browser:private-sites',
  removeAllSignIns: 'amx:browser:sign-ins-remove-all',
  removePrivateSite: 'amx:browser:private-site-remove',
  removeSignIn: 'amx:browser:sign-in-remove',
  reopen: 'amx:browser:reopen',
  return: 'amx:browser:return',
  signInRule: 'amx:browser:sign-in-rule',
  signIns: 'amx:browser:sign-ins',
  size: 'amx:browser:size',
  still: 'amx:browser:still',
  stop: 'amx:browser:stop',
  take: 'amx:browser:take',
  unwatch: 'amx:browser:unwatch',
  watch: 'amx:browser:watch',
  onFact: 'amx:browser:fact',
  onFrame: 'amx:browser:frame',
} as const satisfies PageNames;
