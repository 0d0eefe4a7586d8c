import type { CoreInvokeChannel } from '../../shared/ipc.ts';

/**
 * The channels that the contract declares and no area answers yet. Asking one is refused in plain words; it leaves
 * this list when its owner adds its handler.
 */
export const AWAITED_CHANNELS = [
  'amx:cards:typeface',
  'amx:cards:log',
  'amx:cards:file',
] as const satisfies readonly CoreInvokeChannel[];
