import type { PushPayload } from '../../../../shared/ipc.ts';
import type { KeySystem } from '../../../../shared/keyboard/chords.ts';
import { type Bindings, resolveBindings } from '../../../../shared/keyboard/keymap.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import { DEFAULT_SAVED_KEYMAP, type SavedKeymap } from '../../../../shared/records/keymap.ts';
import type { Slice } from '../slice.ts';
import { type KeyReminders, savedKeyReminders, saveKeyReminders } from './keyReminders.ts';

export type NextKeys = PushPayload<'amx:keyboard:next-keys'>['keys'];

export interface KeysSlice {
  /** How this computer's keys are named and held. */
  readonly keySystem: KeySystem;
  /** The keys of every command, as they are installed. */
  readonly bindings: Bindings;
  /** The person's own choice of them, from which those of panels' commands come too. */
  readonly savedKeys: SavedKeymap;
  /** The keys that would finish the two-key shortcut just begun. */
  readonly nextKeys: NextKeys;
  /** This window's own choice, which the home doesn't know. */
  readonly keyReminders: KeyReminders;

  /** Reads the person's keys; whoever saves new ones calls it. */
  readonly loadKeys: () => Promise<void>;
  readonly applyNextKeys: (keys: NextKeys) => void;
  readonly setKeyReminders: (on: boolean) => void;
  /** The person has pressed a command's key, and knows it from now on. */
  readonly noteKeyPressed: (command: string) => void;
}

export interface KeysApi {
  readonly settings: Pick<SteerwrightApi['settings'], 'getKeys'>;
}

export const keysSlice: Slice<KeysSlice, KeysApi> = ({ set, get, api, keySystem, storage }) => {
  const remind = (change: Partial<KeyReminders>) => {
    const keyReminders = { ...get().keyReminders, ...change };
    set({ keyReminders });
    saveKeyReminders(storage, keyReminders);
  };
  return {
    keySystem,
    bindings: resolveBindings(DEFAULT_SAVED_KEYMAP, keySystem),
    savedKeys: DEFAULT_SAVED_KEYMAP,
    nextKeys: [],
    keyReminders: savedKeyReminders(storage),

    async loadKeys() {
      const read = await api.settings.getKeys().catch(() => null);
      if (read) set({ savedKeys: read.saved, bindings: resolveBindings(read.saved, keySystem) });
    },
    applyNextKeys: (nextKeys) => set({ nextKeys }),
    setKeyReminders: (on) => remind({ on }),
    noteKeyPressed(command) {
      const { known } = get().keyReminders;
      if (!known.includes(command)) remind({ known: [...known, command] });
    },
  };
};
