import type { KeySystem } from '../../shared/keyboard/chords.ts';
import { type Bindings, resolveBindings } from '../../shared/keyboard/keymap.ts';
import { DEFAULT_SAVED_KEYMAP, type SavedKeymap } from '../../shared/records/keymap.ts';

/** The person's keys as this computer presses them, worked out anew only when the saved ones have changed. */
export function installedKeys(readSaved: () => SavedKeymap | undefined, system: KeySystem): () => Bindings {
  let known = '';
  let bindings: Bindings | undefined;
  return () => {
    const saved = readSaved() ?? DEFAULT_SAVED_KEYMAP;
    const text = JSON.stringify(saved);
    if (bindings === undefined || text !== known) bindings = resolveBindings(saved, system);
    known = text;
    return bindings;
  };
}
