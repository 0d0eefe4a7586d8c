import type { Chord, CrewLevel } from './style.ts';

/** What the parts know of the bar that they are written for. */
export interface BarContext {
  readonly index: number;
  readonly level: CrewLevel;
  /** The crew level of the bar before. */
  readonly was: CrewLevel;
  /** How loud each layer plays in this bar. */
  readonly layers: Readonly<Record<string, number>>;
  readonly chord: Chord;
  /** The pitch classes of its tones, the root's first. */
  readonly tones: readonly number[];
  readonly rootPc: number;
  /** By how many semitones the chord moves each degree of the scale. */
  readonly alterations: readonly number[];
  /** The pitch classes that it moves there. */
  readonly moved: readonly number[];
  readonly newChord: boolean;
  /** The cadence of a merge comes home in this bar. */
  readonly resolved: boolean;
  readonly barInChord: number;
  readonly chordBars: number;
  readonly beats: number;
  readonly grid: number;
  /** The steps of the bar. */
  readonly steps: number;
  /** The pentatonic's pitch classes. */
  readonly pent: readonly number[];
  /** Where the pad's notes stood in the bar before. */
  readonly voicing: readonly number[];
  /** What each voice remembers from bar to bar. */
  readonly memo: Map<string, Phrase>;
}

/** A tune that comes back. */
export interface Phrase {
  /** For each of its bars: where notes begin, and how far each goes from the one before, in pentatonic steps. */
  readonly bars: readonly (readonly { readonly at: number; readonly move: number }[])[];
  readonly began: number;
  /** The pitch that the last note had. */
  readonly last: number;
}

/** One note of a bar. */
export interface ComposedNote {
  readonly midi: number;
  /** Where it begins, in steps from the bar's beginning. */
  readonly at: number;
  /** How long it is held, in steps. */
  readonly steps: number;
  readonly velocity: number;
  readonly pan: number;
}
