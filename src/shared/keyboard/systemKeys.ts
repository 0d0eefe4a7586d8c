import type { KeyBinding, KeyChord } from '../records/keymap.ts';
import { type KeySystem, sameChord } from './chords.ts';

/**
 * The bindings as a system presses them. Keymaps are written for a Mac: elsewhere Ctrl stands for ⌘ as well as for
 * ⌃, so a chord that holds both has no key there, and of two that come out alike the first stays.
 */
export function systemKeys(bindings: readonly KeyBinding[], system: KeySystem): readonly KeyBinding[] {
  if (system === 'mac') return bindings;
  const translated = bindings.flatMap((binding) => {
    const { second, when } = binding;
    const first = onCtrl(binding);
    const next = second && onCtrl(second);
    if (!first || (second && !next)) return [];
    return [{ ...first, ...(next && { second: next }), ...(when && { when }) }];
  });
  return translated.filter(
    (binding, place) => translated.findIndex((other) => sameKeys(other, binding)) === place,
  );
}

/** Whether two bindings are pressed with the very same keys, wherever they work. */
export function sameKeys(one: KeyBinding, other: KeyBinding): boolean {
  if (!sameChord(one, other)) return false;
  return one.second && other.second ? sameChord(one.second, other.second) : one.second === other.second;
}

function onCtrl({ key, meta, ctrl, alt, shift }: KeyChord): KeyChord | undefined {
  if (meta && ctrl) return undefined;
  return { key, ...((meta || ctrl) && { ctrl: true }), ...(alt && { alt }), ...(shift && { shift }) };
}
