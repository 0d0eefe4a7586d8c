import { fieldNames } from '../common/fieldNames.ts';

/** Frequency modulation: bright when it is struck, rounder as it goes on. Times are in seconds. */
export interface FmPreset {
  /** The modulator's frequency, as a multiple of the note's. */
  readonly ratio: number;
  /** How far the modulator bends the note at first, what that falls to, and within which time. */
  readonly idx: number;
  readonly idxEnd: number;
  readonly idxT: number;
  readonly amp: number;
  /** The share of its loudness that a held note keeps, and how fast it falls to that. */
  readonly sus: number;
  readonly susTau: number;
  readonly rel: number;
  /** How long a note is heard after its end. */
  readonly tail: number;
}

/** Bars, bells and strings that are struck and ring. */
export interface MalletPreset {
  readonly tune?: number;
  readonly amp?: number;
  /** In seconds; a note's own length without it. */
  readonly ring?: number;
  /** Of each: its multiple of the note's frequency, its level, and its share of the ring. The longest first. */
  readonly partials: readonly (readonly [ratio: number, level: number, share: number])[];
  readonly att?: number;
}

export interface BassPreset {
  readonly amp?: number;
}

/** What one blow of a drum or a block sounds of: frequency, level and decay in seconds. */
export type WoodSet = readonly (readonly [frequency: number, level: number, decay: number])[];

/** A note's number chooses among several sets. */
export type WoodPreset = { readonly fall?: number } & (
  | { readonly set: WoodSet }
  | { readonly sets: readonly WoodSet[] }
);

export interface TickPreset {
  readonly decay?: number;
  readonly amp?: number;
  readonly hp?: number;
  readonly f?: readonly number[];
}

export type GlassPreset = Readonly<Record<never, never>>;

interface Presets {
  readonly fm: FmPreset;
  readonly mallet: MalletPreset;
  readonly glass: GlassPreset;
  readonly bass: BassPreset;
  readonly wood: WoodPreset;
  readonly tick: TickPreset;
}
export type Instrument = keyof Presets;

/** Every sound there is: of each instrument, its presets by name. The person's own styles may name them all. */
export const PALETTE = {
  fm: {
    'warm-pad': pad({ ratio: 1, idx: 0.9, idxEnd: 0.55 }),
    'hollow-pad': pad({ ratio: 2, idx: 0.7, idxEnd: 0.35 }),
    'glassy-pad': pad({ ratio: 3, idx: 0.4, idxEnd: 0.16 }),
    'electric-piano': {
      ...{ ratio: 1, idx: 1.5, idxEnd: 0.2, idxT: 0.6 },
      ...{ amp: 0.3, sus: 0.3, susTau: 0.9, rel: 0.25, tail: 1.2 },
    },
    celesta: {
      ...{ ratio: 4, idx: 0.9, idxEnd: 0.03, idxT: 0.4 },
      ...{ amp: 0.26, sus: 0.01, susTau: 0.42, rel: 0.35, tail: 1.5 },
    },
    harp: {
      ...{ ratio: 1, idx: 1.7, idxEnd: 0.06, idxT: 0.35 },
      ...{ amp: 0.32, sus: 0.01, susTau: 0.55, rel: 0.5, tail: 2 },
    },
    guitar: {
      ...{ ratio: 1, idx: 2.5, idxEnd: 0.12, idxT: 0.22 },
      ...{ amp: 0.3, sus: 0.02, susTau: 0.38, rel: 0.2, tail: 0.9 },
    },
    ukulele: {
      ...{ ratio: 2, idx: 1.3, idxEnd: 0.04, idxT: 0.12 },
      ...{ amp: 0.3, sus: 0.01, susTau: 0.2, rel: 0.12, tail: 0.6 },
    },
    concertina: {
      ...{ ratio: 1, idx: 0.9, idxEnd: 1.3, idxT: 0.3 },
      ...{ amp: 0.18, sus: 0.85, susTau: 0.4, rel: 0.1, tail: 0.6 },
    },
    flute: {
      ...{ ratio: 1, idx: 0.5, idxEnd: 0.22, idxT: 0.15 },
      ...{ amp: 0.24, sus: 0.8, susTau: 0.3, rel: 0.12, tail: 0.7 },
    },
  },
  mallet: {
    piano: {
      ring: 4.5,
      att: 0.006,
      partials: [
        [1, 0.5, 1],
        [2, 0.2, 0.62],
        [3, 0.08, 0.42],
        [4.01, 0.04, 0.3],
        [5.02, 0.018, 0.22],
        [6.04, 0.01, 0.16],
      ],
    },
    vibraphone: {
      ring: 3.6,
      partials: [
        [1, 0.5, 1],
        [4, 0.07, 0.4],
        [9.9, 0.012, 0.12],
      ],
    },
    marimba: {
      ring: 1.1,
      partials: [
        [1, 0.6, 1],
        [3.93, 0.12, 0.3],
        [9.2, 0.03, 0.1],
      ],
    },
    kalimba: {
      ring: 1.8,
      partials: [
        [1, 0.55, 1],
        [2.01, 0.06, 0.5],
        [5.6, 0.06, 0.12],
      ],
    },
    'steel-pan': {
      ring: 1.5,
      att: 0.01,
      partials: [
        [1, 0.45, 1],
        [2, 0.22, 0.75],
        [3.01, 0.09, 0.5],
        [4.03, 0.03, 0.3],
      ],
    },
    bell: {
      ring: 5,
      partials: [
        [0.5, 0.12, 1],
        [1, 0.4, 0.8],
        [1.19, 0.1, 0.55],
        [2, 0.18, 0.4],
        [2.74, 0.08, 0.28],
        [4.1, 0.03, 0.15],
      ],
    },
  },
  glass: { glass: {} },
  bass: { round: {}, soft: { amp: 0.16 } },
  wood: {
    'hand-drum': {
      sets: [
        [
          [82, 0.6, 0.24],
          [164, 0.12, 0.09],
        ],
        [
          [118, 0.42, 0.16],
          [252, 0.1, 0.06],
        ],
        [
          [210, 0.2, 0.07],
          [465, 0.1, 0.04],
        ],
      ],
    },
    'log-drum': {
      fall: 0.97,
      sets: [
        [
          [147, 0.5, 0.26],
          [441, 0.06, 0.07],
        ],
        [
          [196, 0.42, 0.22],
          [588, 0.05, 0.06],
        ],
        [
          [220, 0.4, 0.2],
          [660, 0.05, 0.05],
        ],
      ],
    },
    block: {
      fall: 0.95,
      set: [
        [820, 0.2, 0.05],
        [1340, 0.09, 0.03],
      ],
    },
  },
  tick: {
    tick: {},
    shaker: { decay: 0.055, amp: 0.022, hp: 5600, f: [4870, 5630, 6710, 7790] },
  },
} as const satisfies { readonly [Name in Instrument]: Readonly<Record<string, Presets[Name]>> };

/** One sound of the palette. */
export type Sound = {
  readonly [Name in Instrument]: {
    readonly instrument: Name;
    readonly preset: Extract<keyof (typeof PALETTE)[Name], string>;
  };
}[Instrument];

/** What a person's own style may name: of each instrument, its presets. */
export const OWN_INSTRUMENTS: {
  readonly [Name in Instrument]: readonly Extract<Sound, { instrument: Name }>['preset'][];
} = {
  fm: fieldNames(PALETTE.fm),
  mallet: fieldNames(PALETTE.mallet),
  glass: fieldNames(PALETTE.glass),
  bass: fieldNames(PALETTE.bass),
  wood: fieldNames(PALETTE.wood),
  tick: fieldNames(PALETTE.tick),
};

/** Held for a whole bar. The player lets it swell. */
function pad(colour: Pick<FmPreset, 'ratio' | 'idx' | 'idxEnd'>): FmPreset {
  return { ...colour, idxT: 3, amp: 0.2, sus: 0.85, susTau: 1.5, rel: 0.3, tail: 0.9 };
}
