import type { KeyBinding, KeyChord } from '../records/keymap.ts';
import { type KeyPress, pressMatches } from './chords.ts';
import {
  type AnyCommandId,
  COMMAND_IDS,
  type CommandId,
  KEYBOARD_COMMANDS,
  type PanelCommandId,
} from './commands.ts';
import type { Bindings, CommandKeys } from './keymap.ts';

/** What is known of the focus when a key is pressed. */
export interface PressContext {
  /** The message field that has the focus. */
  readonly field?: 'reply' | 'main-message';
  /** Whether the focus is in nothing that takes typed text. */
  readonly notTyping?: boolean;
}

/** The command whose key a press is, held or not. In a message field, the field's own commands come first. */
export function boundCommand(
  press: KeyPress,
  context: PressContext,
  bindings: Bindings,
): CommandId | undefined {
  const bound = COMMAND_IDS.filter(
    (id) =>
      worksIn(id, context) &&
      bindings[id].some((key) => !key.second && worksNow(key, context) && pressMatches(press, key)),
  );
  return bound.find((id) => KEYBOARD_COMMANDS[id].scope !== 'window') ?? bound[0];
}

export function runsOnPress(command: CommandId, press: Pick<KeyPress, 'repeat'>): boolean {
  return !press.repeat || KEYBOARD_COMMANDS[command].repeat;
}

export function panelCommandFor(
  press: KeyPress,
  context: PressContext,
  panels: readonly CommandKeys<PanelCommandId>[],
): PanelCommandId | undefined {
  return panels.find(({ keys }) =>
    keys.some((key) => !key.second && worksNow(key, context) && pressMatches(press, key)),
  )?.command;
}

/** The keys that would finish a two-key shortcut which a press began, each with its command. */
export function nextKeys(
  first: KeyPress,
  context: PressContext,
  commands: readonly CommandKeys[],
): readonly { readonly key: KeyChord; readonly command: AnyCommandId }[] {
  return commands.flatMap(({ command, keys }) =>
    keys.flatMap((key) =>
      key.second && worksNow(key, context) && pressMatches(first, key) ? [{ key: key.second, command }] : [],
    ),
  );
}

/** The bindings as a list, for those who look at catalog and panel commands alike. */
export function commandKeys(bindings: Bindings): readonly CommandKeys<CommandId>[] {
  return COMMAND_IDS.map((command) => ({ command, keys: bindings[command] }));
}

function worksIn(command: CommandId, { field }: PressContext): boolean {
  const { scope } = KEYBOARD_COMMANDS[command];
  return scope === 'window' || field === 'main-message' || (scope === 'message-field' && field === 'reply');
}

function worksNow({ when }: KeyBinding, { notTyping, field }: PressContext): boolean {
  return when === undefined || (notTyping === true && field === undefined);
}
