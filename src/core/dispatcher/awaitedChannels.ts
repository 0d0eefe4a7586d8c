import { type CoreInvokeChannel, WORK_INVOKE_CHANNELS } from '../../shared/ipc.ts';

/**
 * The channels that the contract declares and no area answers yet. Asking one is refused in plain words; it leaves
 * this list when its owner adds its handler.
 */
export const AWAITED_CHANNELS = [
  'amx:browser:watch',
  'amx:browser:unwatch',
  'amx:browser:size',
  'amx:browser:take',
  'amx:browser:return',
  'amx:browser:input',
  'amx:browser:ask',
  'amx:browser:files',
  'amx:browser:reopen',
  'amx:browser:stop',
  'amx:browser:sign-ins',
  'amx:browser:sign-in-rule',
  'amx:browser:sign-in-remove',
  'amx:browser:sign-ins-remove-all',
  'amx:browser:private-sites',
  'amx:browser:private-site-allow',
  'amx:browser:private-site-remove',
  'amx:cards:open-page',
  'amx:cards:typeface',
  'amx:cards:log',
  'amx:cards:file',
  ...WORK_INVOKE_CHANNELS,
] as const satisfies readonly CoreInvokeChannel[];
