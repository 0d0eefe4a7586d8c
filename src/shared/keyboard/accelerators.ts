// Waits for the application menu.

import type { KeyChord } from '../records/keymap.ts';
import type { CommandId } from './commands.ts';
import { type Bindings, DEFAULT_BINDINGS } from './keymap.ts';

/** A chord as application menus write it: "Command+Plus", "Alt+Up". */
export function chordAccelerator({ key, meta, ctrl, alt, shift }: KeyChord): string {
  const held = [meta && 'Command', ctrl && 'Control', alt && 'Alt', shift && 'Shift'].filter(Boolean);
  const name = key === '+' ? 'Plus' : key.length === 1 ? key.toUpperCase() : key.replace(/^Arrow/, '');
  return [...held, name].join('+');
}

/** What a menu shows for a command: its first key, unless that is one a menu can't follow. */
export function menuAccelerator(
  command: CommandId,
  bindings: Bindings = DEFAULT_BINDINGS,
): string | undefined {
  const first = bindings[command][0];
  return first && first.when === undefined && !first.second ? chordAccelerator(first) : undefined;
}
