import type { Sound } from './palette.ts';
import type { PartOf } from './part.ts';
import type { Chord, CrewLevel, Style, StyleLevel, Voice } from './style.ts';

/** Scales, as semitones above the tonic, and the degrees that make their pentatonics. */
export const AEOLIAN = [0, 2, 3, 5, 7, 8, 10] as const;
export const LYDIAN = [0, 2, 4, 6, 7, 9, 11] as const;
export const PENT_MINOR = [0, 2, 3, 4, 6] as const;
export const PENT_MAJOR = [0, 1, 2, 4, 5] as const;

export const PADS = { warm: 'warm-pad', hollow: 'hollow-pad', glassy: 'glassy-pad' } as const;
export const GLASS = { instrument: 'glass', preset: 'glass' } as const satisfies Sound;
export const CELESTA = { instrument: 'fm', preset: 'celesta' } as const satisfies Sound;
export const KEYS = { instrument: 'fm', preset: 'electric-piano' } as const satisfies Sound;
export const BASS = { instrument: 'bass', preset: 'round' } as const satisfies Sound;
export const HELD = {
  concertina: { instrument: 'fm', preset: 'concertina' },
  flute: { instrument: 'fm', preset: 'flute' },
} as const satisfies Readonly<Record<string, Sound>>;
export const PLUCK = {
  harp: { instrument: 'fm', preset: 'harp' },
  guitar: { instrument: 'fm', preset: 'guitar' },
  ukulele: { instrument: 'fm', preset: 'ukulele' },
} as const satisfies Readonly<Record<string, Sound>>;
export const MALLET = {
  piano: { instrument: 'mallet', preset: 'piano' },
  vibraphone: { instrument: 'mallet', preset: 'vibraphone' },
  marimba: { instrument: 'mallet', preset: 'marimba' },
  kalimba: { instrument: 'mallet', preset: 'kalimba' },
  steelPan: { instrument: 'mallet', preset: 'steel-pan' },
  bell: { instrument: 'mallet', preset: 'bell' },
} as const satisfies Readonly<Record<string, Sound>>;
export const DRUM = {
  hand: { instrument: 'wood', preset: 'hand-drum' },
  log: { instrument: 'wood', preset: 'log-drum' },
  tick: { instrument: 'tick', preset: 'tick' },
  shaker: { instrument: 'tick', preset: 'shaker' },
} as const satisfies Readonly<Record<string, Sound>>;

/** The busier the crew, the fuller the music, and a little louder. */
const LOUDNESS: readonly [number, number, number] = [0.8, 0.9, 1];

/**
 * Each layer's loudness at the three crew levels, beside the others'. Whatever plays, the whole is equally loud in every
 * style.
 */
export function layers(
  rows: Readonly<Record<string, readonly [number, number, number]>>,
): readonly [StyleLevel, StyleLevel, StyleLevel] {
  const at = (level: CrewLevel): StyleLevel => {
    const whole = Math.hypot(...Object.values(rows).map((row) => row[level]));
    const share = whole > 0 ? LOUDNESS[level] / whole : 0;
    return {
      layers: Object.fromEntries(Object.entries(rows).map(([name, row]) => [name, row[level] * share])),
    };
  };
  return [at(0), at(1), at(2)];
}

/** A progression of chords of equal length; a number is the degree of a triad. */
export function triads(bars: number, ...chords: readonly (number | Omit<Chord, 'bars'>)[]): readonly Chord[] {
  return chords.map((chord) => ({ ...(typeof chord === 'number' ? { root: chord } : chord), bars }));
}

/** Single notes, here and there. */
export function pings(
  sound: Sound,
  [low, high]: readonly [number, number],
  chance: number,
  room = 0.7,
): Voice {
  return { sound, part: { kind: 'pings', low, high, chance }, room };
}

/** The same steps in every bar, each as its place, its tone of the chord, and how hard it is played. */
export function figure(
  low: number,
  notes: readonly (readonly [at: number, tone: number, velocity?: number, steps?: number])[],
  chance?: number,
): PartOf<'figure'> {
  return {
    kind: 'figure',
    low,
    notes: notes.map(([at, tone, velocity, steps]) => ({ at, tone, velocity, steps })),
    chance,
  };
}

export function tune(
  [low, high]: readonly [number, number],
  steps: readonly number[],
  chance: number,
  phrase = 4,
): PartOf<'melody'> {
  return { kind: 'melody', low, high, steps: [...steps], chance, phrase };
}

export function beat(
  hits: readonly (readonly [at: number, which: number, velocity: number])[],
  chance?: number,
): PartOf<'beat'> {
  return { kind: 'beat', hits: hits.map(([at, which, velocity]) => ({ at, which, velocity })), chance };
}

export const MINOR = { scale: AEOLIAN, pent: PENT_MINOR } as const satisfies Partial<Style>;
export const MAJOR = { scale: LYDIAN, pent: PENT_MAJOR } as const satisfies Partial<Style>;
/** The minor scale's fifth chord with its leading tone. */
export const DOMINANT = { root: 4, moved: { 6: 1 } } as const satisfies Omit<Chord, 'bars'>;
/** The plain fourth chord, which the lydian scale lacks. */
export const SUBDOMINANT = { root: 3, moved: { 3: -1 } } as const satisfies Omit<Chord, 'bars'>;
/** The second chord as the major scale has it. */
export const SUPERTONIC = { root: 1, moved: { 3: -1 } } as const satisfies Omit<Chord, 'bars'>;
/** With the ninth in it, a chord needs to go nowhere. */
export const ADD_NINE = [0, 2, 4, 8] as const;
export const SEVENTH = [0, 2, 4, 6] as const;
