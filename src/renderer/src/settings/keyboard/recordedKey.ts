import { chordOfPress, type KeyPress, type KeySystem } from '../../../../shared/keyboard/chords.ts';
import { COMMAND_IDS, type CommandId, isWindowCommand } from '../../../../shared/keyboard/commands.ts';
import { keymapRefusal, resolveBindings, withKeys } from '../../../../shared/keyboard/keymap.ts';
import { sameKeys, systemKeys } from '../../../../shared/keyboard/systemKeys.ts';
import type { KeyBinding, SavedKeymap } from '../../../../shared/records/keymap.ts';

/** Held for a key, and none by themselves. */
const SWITCHES: ReadonlySet<string> = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Meta', 'Shift']);

/** Whether a press says nothing before another key comes. */
export function isSwitch({ key, composing, repeat }: KeyPress): boolean {
  return SWITCHES.has(key) || composing || repeat;
}

/** The shortcut that a recorded press makes for a command; undefined while only Shift and its like are held. */
export function bindingOfPress(press: KeyPress, command: CommandId): KeyBinding | undefined {
  if (isSwitch(press)) return undefined;
  const chord = chordOfPress(press);
  const typesOrMoves = !chord.meta && !chord.ctrl && !/^F\d+$/.test(chord.key);
  return isWindowCommand(command) && typesOrMoves ? { ...chord, when: 'not-typing' } : chord;
}

export interface KeyChoice {
  readonly command: CommandId;
  readonly binding: KeyBinding;
  /** The command keeps the keys that it has. */
  readonly beside: boolean;
}

export interface JudgedKey {
  /** The keymap with the choice. */
  readonly keymap: SavedKeymap;
  /** Why it can't be saved. */
  readonly refusal: string | undefined;
  /** The command has this very key already. */
  readonly isSame: boolean;
  /** The commands that lose a key to it. */
  readonly takenFrom: readonly CommandId[];
}

/** What choosing a key for a command would do to the person's keys. */
export function judgeKey(
  { command, binding, beside }: KeyChoice,
  saved: SavedKeymap,
  system: KeySystem,
): JudgedKey {
  const before = resolveBindings(saved, system);
  const [pressed = binding] = systemKeys([binding], system);
  const isSame = before[command].some((key) => sameKeys(key, pressed) && key.when === pressed.when);
  const others = before[command].filter((key) => !sameKeys(key, pressed));
  const keymap = withKeys(saved, command, beside ? [...others, binding] : [binding]);
  const after = resolveBindings(keymap, system);
  return {
    keymap,
    refusal: keymapRefusal(keymap, saved, system),
    isSame,
    takenFrom: COMMAND_IDS.filter((id) => id !== command && after[id].length < before[id].length),
  };
}

/** The keymap in which a command has the preset's keys again. */
export function withoutOwnKeys(saved: SavedKeymap, command: CommandId): SavedKeymap {
  const { [command]: _, ...keys } = saved.keys;
  return { ...saved, keys };
}
