import type { KeyChord } from '../records/keymap.ts';

/** A pressed key, as a document hears it. */
export interface KeyPress {
  /** What the key types, or its name. */
  readonly key: string;
  /** Which key of the keyboard it is, whatever it types. */
  readonly code: string;
  readonly meta: boolean;
  readonly ctrl: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  /** An input method is putting a character together. */
  readonly composing: boolean;
  /** The key is being held. */
  readonly repeat: boolean;
}

/** Which key shortcuts are held with: ⌘ on a Mac, Ctrl elsewhere. */
export type KeySystem = 'mac' | 'ctrl';

export const MODIFIER_GLYPHS = { '⌘': 'meta', '⌃': 'ctrl', '⌥': 'alt', '⇧': 'shift' } as const;
export type Modifier = (typeof MODIFIER_GLYPHS)[keyof typeof MODIFIER_GLYPHS];
export const MODIFIERS: readonly Modifier[] = Object.values(MODIFIER_GLYPHS);

/** What a United States keyboard types with Shift, and the same key without. */
const SHIFTED: Readonly<Record<string, string>> = Object.fromEntries(
  [
    '~`',
    '!1',
    '@2',
    '#3',
    '$4',
    '%5',
    '^6',
    '&7',
    '*8',
    '(9',
    ')0',
    '_-',
    '+=',
    '{[',
    '}]',
    '|\\',
    ':;',
    '"\'',
  ]
    .concat(['<,', '>.', '?/'])
    .map(([shifted = '', plain = '']) => [shifted, plain]),
);

/** The chord that a press is recorded as. */
export function chordOfPress({ key, code, meta, ctrl, alt, shift }: KeyPress): KeyChord {
  const held = { meta, ctrl, alt, shift };
  return {
    key: recordedKey(key, code, alt),
    ...Object.fromEntries(MODIFIERS.filter((name) => held[name]).map((name) => [name, true])),
  };
}

/**
 * Whether a press is a chord's. A typed character is the same whether Shift is down or not, unless the chord holds
 * Shift; then a keyboard may type another character, and either of the two counts.
 */
export function pressMatches(press: KeyPress, chord: KeyChord): boolean {
  if (press.composing || (chord.shift && !press.shift)) return false;
  const recorded = chordOfPress(press);
  const plain = chord.shift ? SHIFTED[recorded.key] : undefined;
  return (
    chordsOverlap(recorded, chord) ||
    (plain !== undefined && chordsOverlap({ ...recorded, key: plain }, chord))
  );
}

/** Whether one press can run both: a letter or a named key with Shift is another key, a typed character isn't. */
export function chordsOverlap(one: KeyChord, other: KeyChord): boolean {
  if (one.key.toLowerCase() !== other.key.toLowerCase()) return false;
  if (!(['meta', 'ctrl', 'alt'] as const).every((name) => Boolean(one[name]) === Boolean(other[name]))) {
    return false;
  }
  return Boolean(one.shift) === Boolean(other.shift) || isSymbol(one.key);
}

export function sameChord(one: KeyChord, other: KeyChord): boolean {
  return one.key === other.key && MODIFIERS.every((name) => Boolean(one[name]) === Boolean(other[name]));
}

/** A typed character for which Shift is only the way to reach it. */
function isSymbol(key: string): boolean {
  return key.length === 1 && key !== ' ' && key.toLowerCase() === key.toUpperCase();
}

/** Where a layout has no Latin letter on the key, and where Alt types something else, the key's own letter counts. */
function recordedKey(key: string, code: string, alt: boolean): string {
  const physical = /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase();
  if (key.length === 1 && physical !== undefined && (key > '~' || (alt && !/^[a-z0-9]$/i.test(key))))
    return physical;
  return key.length === 1 ? key.toLowerCase() : key;
}
