/*
 * Describes two styles as plain data, put together by the style kit's helpers when the module
 * loads. Steps count from 0 within a bar of `beats` times `grid`: the first style has 4 × 2 = 8,
 * so its last step is 7, and the second has 4 × 4 = 16, up to 15. Whoever changes `beats` or
 * `grid` has to move the steps of the figures, tunes and beats with them. The names in `levels`
 * must be those of the voices, plus `pad`, since they are what ties a loudness to its layer.
 */
import type { Style } from '../style.ts';
import {
  ADD_NINE,
  BASS,
  beat,
  DRUM,
  figure,
  GLASS,
  HELD,
  layers,
  MAJOR,
  MALLET,
  MINOR,
  PADS,
  PLUCK,
  pings,
  SEVENTH,
  SUBDOMINANT,
  triads,
  tune,
} from '../styleKit.ts';

/**
 * Loudness is left out because it is measured on the finished music and joined to it later, by
 * style id. What `layers` receives are only proportions within a level. At level 0
 * `wayfinderNight` has the pad at 0.9 and the stars at 0.35; their root sum of squares is about
 * 0.966, the target is 0.8, and so they come out near 0.75 and 0.29. Raising one layer therefore
 * lowers the others of that level.
 */
type Music = Omit<Style, 'loudness'>;

/** By canoe under the stars that show the way. */
export const wayfinderNight: Music = {
  ...MINOR,
  ...{ bpm: 66, beats: 4, grid: 2, tonic: 48 },
  chords: [
    triads(2, 0, { root: 5, stack: SEVENTH }, 2, 6),
    triads(2, { root: 0, stack: ADD_NINE }, 3),
    triads(2, 0, 6, { root: 5, stack: SEVENTH }, 6),
  ],
  cadence: { root: 6, bars: 1 },
  pad: { preset: PADS.hollow, anchors: [48, 55, 63] },
  voices: {
    kalimba: {
      sound: MALLET.kalimba,
      part: figure(
        60,
        [
          [0, 0, 0.6],
          [1, 2, 0.4],
          [3, 3, 0.5],
          [4, 2, 0.45],
          [6, 4, 0.5],
          [7, 3, 0.36],
        ],
        0.85,
      ),
      pan: -0.3,
      room: 0.5,
    },
    paddles: {
      sound: DRUM.log,
      part: beat(
        [
          [0, 0, 0.6],
          [3, 1, 0.4],
          [4, 2, 0.5],
          [7, 1, 0.3],
        ],
        0.85,
      ),
      pan: 0.15,
      room: 0.4,
    },
    flute: { sound: HELD.flute, part: tune([63, 82], [0, 2, 3, 5, 6], 0.45), pan: 0.25, room: 0.7 },
    stars: pings(GLASS, [79, 98], 0.25, 0.8),
    swell: { sound: BASS, part: figure(33, [[0, 0, 0.7, 6]]), room: 0.1 },
  },
  levels: layers({
    pad: [0.9, 0.6, 0.5],
    kalimba: [0, 0.65, 0.65],
    paddles: [0, 0, 0.4],
    flute: [0, 0.4, 0.5],
    stars: [0.35, 0.3, 0.25],
    swell: [0, 0, 0.34],
  }),
};

/** Breakfast on the beach. */
export const islandMorning: Music = {
  ...MAJOR,
  ...{ bpm: 84, beats: 4, grid: 4, tonic: 55 },
  chords: [
    triads(1, 0, { root: 5, stack: SEVENTH }, SUBDOMINANT, 4),
    triads(1, 0, SUBDOMINANT, 0, 4),
    triads(2, { root: 0, stack: ADD_NINE }, SUBDOMINANT),
  ],
  cadence: { root: 4, bars: 1 },
  pad: { preset: PADS.warm, anchors: [55, 62, 67] },
  voices: {
    ukulele: {
      sound: PLUCK.ukulele,
      part: figure(
        60,
        [
          ...[0, 1, 2, 3].map((tone) => [0, tone, 0.5, 4] as const),
          ...[1, 2, 3].map((tone) => [6, tone, 0.36, 2] as const),
          ...[0, 1, 2, 3].map((tone) => [8, tone, 0.44, 4] as const),
          ...[1, 2, 3].map((tone) => [14, tone, 0.34, 2] as const),
        ],
        0.95,
      ),
      pan: -0.3,
      room: 0.3,
    },
    marimba: {
      sound: MALLET.marimba,
      part: figure(
        55,
        [
          [0, 0, 0.55],
          [3, 2, 0.42],
          [6, 3, 0.48],
          [8, 4, 0.5],
          [11, 3, 0.4],
          [14, 2, 0.4],
        ],
        0.85,
      ),
      pan: 0.3,
      room: 0.35,
    },
    pan: { sound: MALLET.steelPan, part: tune([67, 86], [0, 3, 4, 6, 8, 12], 0.45), pan: 0.05, room: 0.45 },
    sand: {
      sound: BASS,
      part: figure(33, [
        [0, 0, 0.7, 4],
        [6, 2, 0.5, 2],
        [8, 0, 0.6, 4],
      ]),
      room: 0.06,
    },
    shells: {
      sound: DRUM.shaker,
      part: beat(
        [0, 2, 4, 6, 8, 10, 12, 14].map((at) => [at, 0, at % 8 === 4 ? 0.8 : 0.4]),
        0.9,
      ),
      pan: 0.2,
      room: 0.2,
    },
  },
  levels: layers({
    pad: [0.8, 0.4, 0.35],
    ukulele: [0, 0.6, 0.6],
    marimba: [0.6, 0.6, 0.55],
    pan: [0, 0, 0.5],
    sand: [0, 0.3, 0.38],
    shells: [0, 0, 0.12],
  }),
};
