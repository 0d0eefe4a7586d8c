import { inLanguage, SOURCE_LANGUAGE } from '../../../shared/i18n/language.ts';
import type { KeySystem } from '../../../shared/keyboard/chords.ts';
import {
  type AnyCommandId,
  APP_PANEL_COMMANDS_BEFORE,
  COMMAND_IDS,
  type CommandId,
  isMoveCommand,
  isWindowCommand,
  KEYBOARD_COMMANDS,
  type PanelCommandId,
} from '../../../shared/keyboard/commands.ts';
import { keyHint } from '../../../shared/keyboard/keyHint.ts';
import { type Bindings, DEFAULT_BINDINGS } from '../../../shared/keyboard/keymap.ts';
import { foldForSearch } from '../../../shared/words/searchText.ts';

export interface CommandRow {
  readonly id: AnyCommandId;
  readonly label: string;
  readonly keys?: string;
  /** Why the command can't run now. */
  readonly refusal: string | undefined;
}

/** A command of a panel, as search lists it. */
export interface PanelCommand {
  readonly id: PanelCommandId;
  readonly label: () => string;
  readonly otherWords?: () => string;
  readonly keys?: string;
}

/** What not every build of the app has. */
export interface BuildOffers {
  /** The Devices section of Settings. */
  readonly devices?: boolean;
}

export interface RowOptions {
  readonly bindings?: Bindings;
  readonly keySystem?: KeySystem;
  readonly offers?: BuildOffers;
  readonly panels?: readonly PanelCommand[];
}

/** The commands that search offers, in order: all that work anywhere in the window, but for the keys that move. */
export const SEARCHED_COMMANDS: readonly CommandId[] = COMMAND_IDS.filter(
  (id) => isWindowCommand(id) && !isMoveCommand(id) && id !== 'commands.search',
);

const IN_DEVICES: readonly CommandId[] = ['devices.try-again'];

/** The commands that match what is typed; all of them while nothing is. */
export function commandRows(
  query: string,
  refusalOf: (id: AnyCommandId) => string | undefined,
  { bindings = DEFAULT_BINDINGS, keySystem = 'mac', offers = {}, panels = [] }: RowOptions = {},
): readonly CommandRow[] {
  const commands = SEARCHED_COMMANDS.filter((id) => offers.devices || !IN_DEVICES.includes(id));
  const listed = commands.flatMap((id) => {
    const keys = keyHint(id, bindings, keySystem);
    const command: Omit<PanelCommand, 'id'> & { readonly id: AnyCommandId } = {
      id,
      ...KEYBOARD_COMMANDS[id],
      ...(keys !== undefined && { keys }),
    };
    return id === APP_PANEL_COMMANDS_BEFORE ? [...panels, command] : [command];
  });
  const matches = ({ label, otherWords = () => '' }: Omit<PanelCommand, 'id'>) =>
    commandMatches(label(), query, otherWords());
  return listed
    .filter((command) => matches(command) || inLanguage(SOURCE_LANGUAGE, () => matches(command)))
    .map(({ id, label, keys }) => ({
      id,
      label: label(),
      ...(keys !== undefined && { keys }),
      refusal: refusalOf(id),
    }));
}

/** Writing that puts no spaces between words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;

/** Whether every typed word begins a word of the label, or one of the command's other words. */
export function commandMatches(label: string, query: string, otherWords = ''): boolean {
  const words = wordsOf(`${label} ${otherWords}`);
  return wordsOf(query).every((typed) =>
    words.some((word) => (UNSPACED.test(typed) ? word.includes(typed) : word.startsWith(typed))),
  );
}

/** The row that a step selects, round either end; -1 while there are none. */
export function stepSelection(count: number, selected: number, step: 1 | -1): number {
  if (count === 0) return -1;
  if (selected < 0) return step === 1 ? 0 : count - 1;
  return (selected + step + count) % count;
}

function wordsOf(text: string): readonly string[] {
  const plain = foldForSearch(text)
    .normalize('NFD')
    .replace(/\p{M}|'/gu, '');
  return plain.split(/[^\p{L}\p{N}]+/u).filter((word) => word !== '');
}
