/*
 * Holds three styles as data: `deepDrift` in major, `starCruise` and `coldSleep` in minor. Tempo
 * and grid together set how long a step lasts. At 48 beats a minute a bar of `deepDrift` takes 5
 * seconds, so its chords of 4 bars stay for 20; at 80 a bar of `starCruise` takes 3 seconds and is
 * cut into 16 steps. The first argument of `triads` is the length of each chord and not a degree:
 * `triads(4, …, 1)` ends on degree 1 after two chords, 8 bars in all.
 */
import type { Style } from '../style.ts';
import {
  ADD_NINE,
  BASS,
  beat,
  CELESTA,
  DRUM,
  figure,
  GLASS,
  KEYS,
  layers,
  MAJOR,
  MALLET,
  MINOR,
  PADS,
  PLUCK,
  pings,
  SEVENTH,
  triads,
  tune,
} from '../styleKit.ts';

/**
 * Steps and places in a list are not the same thing where a figure is built with `map`. The beacon
 * of `starCruise` plays on even steps, so its tones are looked up by `place`: step 12 is place 6
 * and gets tone 5. Looked up by step it would run past the eight tones and fall back to the root
 * from step 8 on. Each of its notes is held for 3 steps while the next begins after 2, so
 * neighbours overlap by one. The bass of `deepDrift` does the opposite: held for 7 of 8 steps, it
 * leaves a gap before the next bar.
 */
type Music = Omit<Style, 'loudness'>;

/** Wide and slow: chords that float, with lights going by. */
export const deepDrift: Music = {
  ...MAJOR,
  ...{ bpm: 48, beats: 4, grid: 2, tonic: 50 },
  chords: [
    triads(2, { root: 0, stack: ADD_NINE }, 1, { root: 5, stack: SEVENTH }, 4),
    triads(2, { root: 0, stack: ADD_NINE }, { root: 2, stack: SEVENTH }, 1),
    triads(4, { root: 0, stack: ADD_NINE }, 1),
  ],
  cadence: { root: 1, bars: 1 },
  pad: { preset: PADS.hollow, anchors: [50, 57, 64, 69] },
  voices: {
    deep: { sound: BASS, part: figure(33, [[0, 0, 0.7, 7]]), room: 0.1 },
    lights: pings(GLASS, [76, 98], 0.3, 0.8),
    drift: {
      sound: KEYS,
      part: figure(
        57,
        [
          [0, 0, 0.5],
          [2, 2, 0.45],
          [3, 3, 0.4],
          [5, 4, 0.5],
          [7, 2, 0.35],
        ],
        0.8,
      ),
      pan: -0.25,
      room: 0.6,
    },
    signal: { sound: CELESTA, part: tune([74, 93], [0, 3, 4, 6], 0.45), pan: 0.3, room: 0.75 },
  },
  levels: layers({
    pad: [1, 0.8, 0.7],
    deep: [0, 0.38, 0.42],
    lights: [0.3, 0.35, 0.35],
    drift: [0, 0, 0.5],
    signal: [0, 0.4, 0.45],
  }),
};

/** Steady lights on a long night flight. */
export const starCruise: Music = {
  ...MINOR,
  ...{ bpm: 80, beats: 4, grid: 4, tonic: 52 },
  chords: [
    triads(2, 0, { root: 5, stack: SEVENTH }, 2, 6),
    triads(2, 0, 3, { root: 5, stack: SEVENTH }, 6),
    triads(4, { root: 0, stack: ADD_NINE }, { root: 5, stack: SEVENTH }),
  ],
  cadence: { root: 6, bars: 1 },
  pad: { preset: PADS.glassy, anchors: [52, 59, 64, 71] },
  voices: {
    pulse: {
      sound: BASS,
      part: figure(33, [
        [0, 0, 0.75, 5],
        [6, 0, 0.5, 2],
        [8, 0, 0.65, 5],
        [14, 2, 0.5, 2],
      ]),
      room: 0.05,
    },
    beacon: {
      sound: PLUCK.harp,
      part: figure(
        64,
        [0, 2, 4, 6, 8, 10, 12, 14].map((at, place) => [at, [0, 2, 3, 4, 2, 3, 5, 3][place] ?? 0, 0.5, 3]),
        0.9,
      ),
      pan: 0.3,
      room: 0.5,
    },
    horizon: {
      sound: MALLET.vibraphone,
      part: tune([67, 86], [0, 4, 6, 10, 12], 0.45),
      pan: -0.25,
      room: 0.6,
    },
    meter: {
      sound: DRUM.tick,
      part: beat(
        [
          [0, 0, 0.5],
          [4, 0, 0.8],
          [7, 0, 0.35],
          [8, 0, 0.5],
          [12, 0, 0.8],
          [14, 0, 0.4],
        ],
        0.9,
      ),
      pan: 0.15,
      room: 0.2,
    },
  },
  levels: layers({
    pad: [1, 0.75, 0.65],
    pulse: [0, 0.38, 0.46],
    beacon: [0.35, 0.45, 0.5],
    horizon: [0, 0, 0.5],
    meter: [0, 0, 0.12],
  }),
};

/** A soft piano in a still, cold place. */
export const coldSleep: Music = {
  ...MINOR,
  ...{ bpm: 58, beats: 4, grid: 2, tonic: 57 },
  chords: [
    triads(1, { root: 0, stack: ADD_NINE }, { root: 5, stack: SEVENTH }, 2, 6),
    triads(1, 0, 3, { root: 5, stack: SEVENTH }, 4),
    triads(2, { root: 5, stack: SEVENTH }, 6, { root: 0, stack: ADD_NINE }),
  ],
  cadence: { root: 6, bars: 1 },
  pad: { preset: PADS.warm, anchors: [52, 57, 64] },
  voices: {
    left: {
      sound: MALLET.piano,
      part: figure(
        43,
        [
          [0, 0, 0.62],
          [2, 2, 0.45],
          [3, 3, 0.4],
          [4, 4, 0.5],
          [6, 2, 0.4],
        ],
        0.85,
      ),
      pan: -0.2,
      room: 0.45,
    },
    right: { sound: MALLET.piano, part: tune([67, 88], [0, 2, 3, 5, 6], 0.5), pan: 0.2, room: 0.55 },
    frost: pings(CELESTA, [81, 98], 0.28, 0.85),
    floor: { sound: BASS, part: figure(33, [[0, 0, 0.6, 7]]), room: 0.1 },
  },
  levels: layers({
    pad: [0.8, 0.65, 0.6],
    left: [0, 0.75, 0.7],
    right: [0.6, 0.65, 0.7],
    frost: [0, 0, 0.3],
    floor: [0, 0, 0.34],
  }),
  wind: 0.6,
};
