import type { CoreInvokeChannel } from '../../shared/ipc.ts';

/**
 * The channels that the contract declares and no area answers yet. Asking one is refused in plain words; it leaves
 * this list when its owner adds its handler.
 */
export const AWAITED_CHANNELS = [
  'amx:cards:typeface',
  'amx:cards:log',
  'amx:cards:file',
  'amx:secrets:view',
  'amx:secrets:action',
  'amx:secrets:put',
  'amx:secrets:history',
  'amx:secrets:approvals',
  'amx:secrets:decide',
  'amx:secrets:enroll',
  'amx:secrets:keep',
  'amx:secrets:bring',
] as const satisfies readonly CoreInvokeChannel[];
