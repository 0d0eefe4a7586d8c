import type { Sound } from './palette.ts';
import type { Part } from './part.ts';

/** How busy the crew is, as the music hears it. */
export const CREW_LEVELS = [0, 1, 2] as const;
export type CrewLevel = (typeof CREW_LEVELS)[number];

/** The layer of the pad; each voice is a layer of its own name. */
export const PAD = 'pad';

/** A chord on a degree of the scale, counted from 0. */
export interface Chord {
  readonly root: number;
  readonly bars: number;
  /** Its tones, as degrees above the root; a triad without it. */
  readonly stack?: readonly number[];
  /** The degrees that this chord moves off the scale, by how many semitones. */
  readonly moved?: Readonly<Record<number, number>>;
}

export interface Voice {
  readonly sound: Sound;
  readonly part: Part;
  /** From -1 on the left to 1 on the right. */
  readonly pan?: number | undefined;
  /** How much of it the room gives back, from 0 to 1. */
  readonly room?: number | undefined;
}

export interface Pad {
  readonly preset: Extract<Sound, { instrument: 'fm' }>['preset'];
  /** The pitches that its notes stay near, one for each. */
  readonly anchors: readonly number[];
}

export interface StyleLevel {
  /** How loud each layer plays; 0 or less is silent. */
  readonly layers: Readonly<Record<string, number>>;
}

/** What music is made of. */
export interface Style {
  readonly bpm: number;
  readonly beats: number;
  /** Steps of a beat. */
  readonly grid: number;
  /** The pitch of the scale's first degree. */
  readonly tonic: number;
  /** Each degree, in semitones above the tonic. */
  readonly scale: readonly number[];
  /** The degrees that make its pentatonic. */
  readonly pent: readonly number[];
  /** Progressions. Each begins on the tonic's chord. */
  readonly chords: readonly (readonly Chord[])[];
  /** Leads home when a change was merged. */
  readonly cadence: Chord;
  readonly pad: Pad;
  readonly voices: Readonly<Record<string, Voice>>;
  readonly levels: readonly [StyleLevel, StyleLevel, StyleLevel];
  /** How loud each layer is by itself at level 1, in decibels, as it was measured. One that is missing has yet to be. */
  readonly loudness: Readonly<Record<string, number>>;
  readonly rain?: number | undefined;
  readonly wind?: number | undefined;
  readonly sea?: boolean | undefined;
}

/** The crew level at which a layer plays loudest, the higher one of equals; null when it never plays. */
export function loudestLevel({ levels }: Pick<Style, 'levels'>, layer: string): CrewLevel | null {
  let loudest: CrewLevel | null = null;
  let most = 0;
  for (const level of CREW_LEVELS.toReversed()) {
    const amount = levels[level].layers[layer] ?? 0;
    if (amount <= most) continue;
    most = amount;
    loudest = level;
  }
  return loudest;
}

/** The names of everything in a style that sounds by itself. */
export function layersOf({ voices }: Pick<Style, 'voices'>): readonly string[] {
  return [PAD, ...Object.keys(voices)];
}
