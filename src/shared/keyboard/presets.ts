import type { KeyBinding, KeyChord, PresetId } from '../records/keymap.ts';
import { type KeySystem, sameChord } from './chords.ts';
import type { CommandId } from './commands.ts';
import { parseChord } from './suggestedKey.ts';
import { systemKeys } from './systemKeys.ts';

type Keys = Partial<Readonly<Record<CommandId, readonly KeyBinding[]>>>;

const NAMED_KEYS: Readonly<Record<string, string>> = {
  '↑': 'ArrowUp',
  '↓': 'ArrowDown',
  '←': 'ArrowLeft',
  '→': 'ArrowRight',
  '⌫': 'Backspace',
};

/** The keys of the app before there were presets; the others build on them. */
const LEGACY: Keys = {
  'commands.search': anywhere('⌘K'),
  'settings.open': anywhere('⌘,'),
  'cards.next': anywhere('⇧⌘]'),
  'cards.previous': anywhere('⇧⌘['),
  'cards.next-new': anywhere('⇧⌘J'),
  'cards.maximize': anywhere('⇧⌘M'),
  'cards.minimize': anywhere('⇧⌘D'),
  'cards.thread': anywhere('⌘J'),
  'find.open': anywhere('⌘F'),
  'find.next': anywhere('⌘G'),
  'find.previous': anywhere('⇧⌘G'),
  'focus.card-reply': anywhere('⇧⌘L'),
  'focus.main-message': anywhere('⌘L'),
  'message.recall': anywhere('↑'),
  'message.delete-to-line-start': anywhere('⌃U'),
  'message.delete-to-line-end': anywhere('⌃K'),
  'message.delete-word-before': anywhere('⌃W'),
  'message.put-back': anywhere('⌃Y'),
  'regions.next': anywhere('F6'),
  'regions.previous': anywhere('⇧F6'),
  'size.larger': anywhere('⌘+', '⌘='),
  'size.smaller': anywhere('⌘-'),
  'size.reset': anywhere('⌘0'),
};

/** Where Ctrl is the shortcut key, these would close the window, redo and search. */
const LEGACY_ON_CTRL: Keys = {
  'message.delete-to-line-end': [],
  'message.delete-word-before': [],
  'message.put-back': [],
};

const VIM_PREFIX: KeyChord = { key: ',' };
const EMACS_PREFIX: KeyChord = { key: 'x', ctrl: true };

/** The first key of a preset's two-key shortcuts, where the person set none; Legacy has no such shortcuts. */
export const PRESET_PREFIXES: Readonly<Record<PresetId, KeyChord | undefined>> = {
  vim: VIM_PREFIX,
  emacs: EMACS_PREFIX,
  legacy: undefined,
};

/** The presets to choose from. Emacs needs Ctrl for itself, yet a map that names it is resolved everywhere. */
export function offeredPresets(system: KeySystem): readonly PresetId[] {
  return system === 'mac' ? ['vim', 'emacs', 'legacy'] : ['vim', 'legacy'];
}

/** What a preset gives one command on a system, in the system's own keys. */
export function presetKeys(
  preset: PresetId,
  command: CommandId,
  system: KeySystem,
  prefix: KeyChord | undefined = PRESET_PREFIXES[preset],
): readonly KeyBinding[] {
  const own = ownKeys(preset, system, prefix)[command];
  const legacy = (system === 'ctrl' ? LEGACY_ON_CTRL[command] : undefined) ?? LEGACY[command] ?? [];
  // Vim adds to the window's usual keys; Emacs puts its own in their place.
  const keys = preset === 'vim' ? [...legacy, ...(own ?? [])] : (own ?? legacy);
  return systemKeys(keys, system);
}

function ownKeys(preset: PresetId, system: KeySystem, prefix: KeyChord | undefined): Keys {
  if (preset === 'vim') return vimKeys(prefix ?? VIM_PREFIX);
  if (preset === 'emacs') return emacsKeys(prefix ?? EMACS_PREFIX, system);
  return {};
}

/**
 * Every key of Vim's own works only when not typing, so each leaves the text fields alone. Somebody who types beside them
 * presses letters all the same: what answers a card, or leads to where words and keys do, is held with Alt.
 */
function vimKeys(prefix: KeyChord): Keys {
  const after = (second: string) => twoKeys(prefix, second);
  return {
    'commands.search': notTyping(':'),
    'settings.open': after(','),
    'settings.keyboard': notTyping('?'),
    'cards.next': notTyping('⇧J'),
    'cards.previous': notTyping('⇧K'),
    'cards.next-new': after('n'),
    'cards.maximize': notTyping('z'),
    'cards.minimize': notTyping('x'),
    'cards.thread': notTyping('t'),
    'cards.done': notTyping('⌥D'),
    'cards.decline': notTyping('⌥X'),
    'choices.recommended': notTyping('⌥1'),
    'choices.second': notTyping('⌥2'),
    'choices.third': notTyping('⌥3'),
    'choices.fourth': notTyping('⌥4'),
    'tabs.next': twoKeys({ key: 'g' }, 't'),
    'tabs.previous': twoKeys({ key: 'g' }, '⇧T'),
    'questions.next': notTyping('}'),
    'questions.previous': notTyping('{'),
    'find.open': notTyping('/'),
    'find.next': notTyping('n'),
    'find.previous': notTyping('⇧N'),
    'focus.card-actions': notTyping('⌥A'),
    'focus.card-body': notTyping('b'),
    'focus.card-reply': notTyping('⌥R'),
    'focus.main-message': notTyping('i'),
    'move.left': notTyping('h'),
    'move.down': notTyping('j'),
    'move.up': notTyping('k'),
    'move.right': notTyping('l'),
    'move.page-up': notTyping('⌃U'),
    'move.page-down': notTyping('⌃D'),
    'move.start': twoKeys({ key: 'g' }, 'g'),
    'move.end': notTyping('⇧G'),
    'regions.left': after('h'),
    'regions.down': after('j'),
    'regions.up': after('k'),
    'regions.right': after('l'),
  };
}

/** Where Ctrl is the shortcut key, a key that cuts, pastes or closes the window keeps doing so while typing. */
function emacsKeys(prefix: KeyChord, system: KeySystem): Keys {
  const after = (second: string) => twoKeys(prefix, second, system);
  const mac = system === 'mac';
  return {
    'commands.search': anywhere('⌥X', ...(mac ? ['⌘K'] : [])),
    'cards.next': after('→'),
    'cards.previous': after('←'),
    'cards.maximize': after('1'),
    'cards.minimize': after('k'),
    'find.open': anywhere(mac ? '⌘F' : '⌥S'),
    'find.next': anywhere(mac ? '⌘G' : 'F3'),
    'find.previous': anywhere(mac ? '⇧⌘G' : '⇧F3'),
    'message.delete-to-line-end': anywhere('⌃K'),
    'message.delete-word-before': anywhere('⌥⌫', ...(mac ? ['⌃W'] : [])),
    'message.put-back': anywhere('⌃Y'),
    'move.left': anywhere('⌃B'),
    'move.down': anywhere('⌃N'),
    'move.up': anywhere('⌃P'),
    'move.right': anywhere('⌃F'),
    'move.page-up': anywhere('⌥V'),
    'move.page-down': mac ? anywhere('⌃V') : notTyping('⌃V'),
    'move.start': anywhere('⌃A'),
    'move.end': anywhere('⌃E'),
    'move.cancel': anywhere('⌃G'),
    'regions.next': [...anywhere('F6'), ...after('o')],
  };
}

function anywhere(...texts: readonly string[]): readonly KeyBinding[] {
  return texts.map(chord);
}

function notTyping(...texts: readonly string[]): readonly KeyBinding[] {
  return texts.map((text) => ({ ...chord(text), when: 'not-typing' }));
}

/** A first key that types, or that cuts where Ctrl is the shortcut key, leaves the text fields alone. */
function twoKeys(first: KeyChord, second: string, system: KeySystem = 'mac'): readonly KeyBinding[] {
  const cuts = system === 'ctrl' && sameChord(first, EMACS_PREFIX);
  const types = !first.meta && !first.ctrl;
  return [{ ...first, second: chord(second), ...((types || cuts) && { when: 'not-typing' }) }];
}

function chord(text: string): KeyChord {
  const read = parseChord(
    text,
    (name) => NAMED_KEYS[name] ?? (name.length === 1 ? name.toLowerCase() : name),
  );
  if (!read) throw new Error(`"${text}" names no key.`);
  return read;
}
