import type { KeyChord } from '../records/keymap.ts';
import { MODIFIER_GLYPHS } from './chords.ts';

const GLYPH = new RegExp(`^[${Object.keys(MODIFIER_GLYPHS).join('')}]`);

/** The chord that a text such as "⇧⌘K" or "F6" names; undefined for any other text. */
export function parseSuggestedKey(text: string): KeyChord | undefined {
  return parseChord(text, (name) => {
    if (/^F(?:[1-9]|1\d|2[0-4])$/.test(name)) return name;
    return [...name].length === 1 && /\S/.test(name) ? name.toLowerCase() : undefined;
  });
}

/** Reads the glyphs in front, each at most once, and leaves the key's own name to `keyOf`. */
export function parseChord(text: string, keyOf: (name: string) => string | undefined): KeyChord | undefined {
  const held = new Map<string, true>();
  let rest = text;
  for (let glyph = GLYPH.exec(rest)?.[0]; glyph; glyph = GLYPH.exec(rest)?.[0]) {
    const modifier = Object.entries(MODIFIER_GLYPHS).find(([sign]) => sign === glyph)?.[1];
    if (modifier === undefined || held.has(modifier)) return undefined;
    held.set(modifier, true);
    rest = rest.slice(glyph.length);
  }
  const key = keyOf(rest);
  return key === undefined ? undefined : { key, ...Object.fromEntries(held) };
}
