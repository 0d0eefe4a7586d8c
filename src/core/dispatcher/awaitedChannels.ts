import type { CoreInvokeChannel } from '../../shared/ipc.ts';

/**
 * The channels that the contract declares and no area answers yet. Asking one is refused in plain words; it leaves
 * this list when its owner adds its handler.
 */
export const AWAITED_CHANNELS = [
  'amx:cards:picture',
  'amx:cards:typeface',
  'amx:cards:data',
  'amx:cards:log',
  'amx:cards:media',
  'amx:cards:file',
  'amx:models:slots:get',
  'amx:models:slots:set',
  'amx:quota:snapshot',
  'amx:quota:refresh',
  'amx:accounts:providers',
  'amx:accounts:list',
  'amx:accounts:add',
  'amx:accounts:sign-in',
  'amx:accounts:rename',
  'amx:accounts:enable',
  'amx:accounts:prefer',
  'amx:accounts:keep-going-on-credits',
  'amx:accounts:disconnect',
  'amx:conversation:take-back',
  'amx:runbooks:folder',
  'amx:secrets:history',
] as const satisfies readonly CoreInvokeChannel[];
