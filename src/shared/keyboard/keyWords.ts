/*
 * Turns key bindings into the labels a person reads: each chord is spelled the way its system
 * marks its keys, and a two-key binding joins the labels of both chords through a translated
 * message.
 */
import { keyboardNameSpace, keyboardThenKey } from '../i18n/messages.ts';
import type { KeyBinding, KeyChord } from '../records/keymap.ts';
import type { KeySystem } from './chords.ts';

const KEY_SIGNS: Readonly<Record<string, string>> = {
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  PageUp: 'Page Up',
  PageDown: 'Page Down',
};

/** A chord as the keys of that system are labelled: "⇧⌘K", or "Ctrl+Shift+K". */
export function chordLabel({ key, meta, ctrl, alt, shift }: KeyChord, system: KeySystem): string {
  const name =
    key === ' ' ? keyboardNameSpace() : (KEY_SIGNS[key] ?? (key.length === 1 ? key.toUpperCase() : key));
  if (system === 'mac') {
    return `${ctrl ? '⌃' : ''}${alt ? '⌥' : ''}${shift ? '⇧' : ''}${meta ? '⌘' : ''}${name}`;
  }
  const held = [ctrl && 'Ctrl', meta && 'Meta', alt && 'Alt', shift && 'Shift'].filter(
    (word) => word !== false,
  );
  // A modifier the chord leaves out is undefined, not false, so it passes the first filter and is
  // dropped only by this one.
  return [...held.filter(Boolean), name].join('+');
}

export function bindingLabel(binding: KeyBinding, system: KeySystem): string {
  const first = chordLabel(binding, system);
  return binding.second ? keyboardThenKey({ first, second: chordLabel(binding.second, system) }) : first;
}
