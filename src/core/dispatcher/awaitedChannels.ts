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
  'amx:settings:steerwright-seat:get',
  'amx:settings:steerwright-model:set',
  'amx:settings:steerwright-account:set',
  'amx:settings:local-orchestrator:get',
  'amx:settings:local-orchestrator:set',
  'amx:quota:snapshot',
  'amx:quota:refresh',
  'amx:app:first-run',
  'amx:app:note-crew-word',
  'amx:accounts:providers',
  'amx:accounts:list',
  'amx:accounts:add',
  'amx:accounts:sign-in',
  'amx:accounts:rename',
  'amx:accounts:enable',
  'amx:accounts:prefer',
  'amx:accounts:keep-going-on-credits',
  'amx:accounts:disconnect',
  'amx:converse',
  'amx:conversation:state',
  'amx:conversation:last-turn',
  'amx:conversation:thread',
  'amx:conversation:take-back',
  'amx:runbooks:folder',
  'amx:secrets:history',
] as const satisfies readonly CoreInvokeChannel[];
