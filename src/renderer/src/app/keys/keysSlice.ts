import type { KeySystem } from '../../../../shared/keyboard/chords.ts';
import { type Bindings, resolveBindings } from '../../../../shared/keyboard/keymap.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import { DEFAULT_SAVED_KEYMAP } from '../../../../shared/records/keymap.ts';
import type { Slice } from '../slice.ts';

export interface KeysSlice {
  /** How this computer's keys are named and held. */
  readonly keySystem: KeySystem;
  /** The keys of every command, as they are installed. */
  readonly bindings: Bindings;

  /** Reads the person's keys; whoever saves new ones calls it. */
  readonly loadKeys: () => Promise<void>;
}

export interface KeysApi {
  readonly settings: Pick<SteerwrightApi['settings'], 'getKeys'>;
}

export function keysSlice(keySystem: KeySystem): Slice<KeysSlice, KeysApi> {
  return ({ set, api }) => ({
    keySystem,
    bindings: resolveBindings(DEFAULT_SAVED_KEYMAP, keySystem),

    async loadKeys() {
      const read = await api.settings.getKeys().catch(() => null);
      if (read) set({ bindings: resolveBindings(read.saved, keySystem) });
    },
  });
}
