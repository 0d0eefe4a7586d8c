import type { KeyPress } from '../../../shared/keyboard/chords.ts';

export type { KeyPress };

/** A key to take: a lower-case letter, a typed character or a key's name, with the switches held beside it. */
export interface KeyChord {
  readonly key: string;
  readonly meta?: boolean;
  readonly ctrl?: boolean;
  readonly alt?: boolean;
  readonly shift?: boolean;
}

/**
 * Whether a press is one of the chords. On a layout without Latin letters the physical key's letter counts, and
 * a typed character is the same with and without Shift unless its chord holds Shift. Stands alone: its text
 * is also run in documents.
 */
export function pressIsTaken(press: KeyPress, keys: readonly KeyChord[]): boolean {
  if (press.composing) return false;
  const physical = /^(?:Key|Digit)(.)$/.exec(press.code)?.[1];
  const typed = press.key.length === 1;
  const key = typed && press.key > '~' && physical ? physical.toLowerCase() : press.key.toLowerCase();
  const shiftChooses = typed && !/[a-z]/.test(key);
  return keys.some(
    (chord) =>
      chord.key.toLowerCase() === key &&
      Boolean(chord.meta) === press.meta &&
      Boolean(chord.ctrl) === press.ctrl &&
      Boolean(chord.alt) === press.alt &&
      (Boolean(chord.shift) === press.shift || (shiftChooses && !chord.shift)),
  );
}
