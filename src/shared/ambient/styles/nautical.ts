/*
 * Holds two major styles as data, one in bars of 8 steps and one in bars of 16. `MAJOR` brings the
 * lydian scale, whose fourth degree lies 6 semitones above the tonic; `SUBDOMINANT` and
 * `SUPERTONIC` lower that degree by one for the length of their chord. In `harborDawn`, with its
 * tonic at 53, the supertonic's degrees 1, 3 and 5 are thus 55, 58 and 62, where the bare scale
 * would give 59 in the middle. Replacing either constant by its plain degree number changes the
 * harmony, not just the notation.
 */
import type { Style } from '../style.ts';
import {
  ADD_NINE,
  BASS,
  beat,
  DRUM,
  figure,
  HELD,
  KEYS,
  layers,
  MAJOR,
  MALLET,
  PADS,
  PLUCK,
  pings,
  SEVENTH,
  SUBDOMINANT,
  SUPERTONIC,
  triads,
  tune,
} from '../styleKit.ts';

/**
 * The annotation checks the shape of a style but not its names: voices and layers are both records
 * with string keys, so a layer that is spelled unlike its voice still compiles, and `loudestLevel`
 * then finds nothing for that voice and returns null. A row of `levels` reads from the idle crew
 * to the busy one. The concertina's `[0, 0, 0.4]` keeps it silent until level 2, while the harp's
 * three amounts let it play at each level.
 */
type Music = Omit<Style, 'loudness'>;

/** First light over still water, and a bell at the harbour's mouth. */
export const harborDawn: Music = {
  ...MAJOR,
  ...{ bpm: 60, beats: 4, grid: 2, tonic: 53 },
  chords: [
    triads(1, { root: 0, stack: ADD_NINE }, { root: 5, stack: SEVENTH }, SUBDOMINANT, 4),
    triads(2, { root: 0, stack: ADD_NINE }, SUBDOMINANT),
    triads(1, 0, { root: 2, stack: SEVENTH }, SUBDOMINANT, SUPERTONIC),
  ],
  cadence: { root: 4, bars: 1 },
  pad: { preset: PADS.warm, anchors: [53, 60, 67] },
  voices: {
    keys: {
      sound: KEYS,
      part: figure(
        53,
        [
          [0, 0, 0.5, 4],
          [0, 2, 0.42, 4],
          [3, 3, 0.45, 3],
          [4, 4, 0.45, 4],
          [6, 2, 0.4, 2],
        ],
        0.85,
      ),
      pan: -0.2,
      room: 0.5,
    },
    harp: { sound: PLUCK.harp, part: tune([72, 91], [0, 2, 3, 4, 6], 0.5), pan: 0.3, room: 0.6 },
    buoy: pings(MALLET.bell, [60, 72], 0.09, 0.9),
    concertina: { sound: HELD.concertina, part: tune([60, 74], [0, 4], 0.6), pan: 0.1, room: 0.6 },
    quay: { sound: BASS, part: figure(33, [[0, 0, 0.7, 6]]), room: 0.1 },
  },
  levels: layers({
    pad: [0.9, 0.6, 0.5],
    keys: [0, 0.6, 0.6],
    harp: [0.35, 0.4, 0.45],
    buoy: [0.35, 0.25, 0.2],
    concertina: [0, 0, 0.4],
    quay: [0, 0.27, 0.38],
  }),
};

/** All sails set and nothing in the way. */
export const fairWinds: Music = {
  ...MAJOR,
  ...{ bpm: 92, beats: 4, grid: 4, tonic: 50 },
  chords: [
    triads(1, 0, 4, { root: 5, stack: SEVENTH }, SUBDOMINANT),
    triads(1, 0, SUBDOMINANT, 0, 4),
    triads(2, 0, SUBDOMINANT),
  ],
  cadence: { root: 4, bars: 1 },
  pad: { preset: PADS.warm, anchors: [50, 57, 66] },
  voices: {
    guitar: {
      sound: PLUCK.guitar,
      part: figure(
        50,
        [
          [0, 0, 0.58, 6],
          [4, 3, 0.42, 3],
          [6, 2, 0.36, 2],
          [8, 4, 0.5, 4],
          [10, 3, 0.38, 2],
          [12, 2, 0.42, 3],
          [14, 3, 0.36, 2],
        ],
        0.92,
      ),
      pan: -0.25,
      room: 0.35,
    },
    whistle: { sound: HELD.flute, part: tune([69, 88], [0, 2, 4, 6, 8, 12], 0.5), pan: 0.25, room: 0.5 },
    keel: {
      sound: BASS,
      part: figure(33, [
        [0, 0, 0.7, 6],
        [8, 2, 0.55, 4],
      ]),
      room: 0.06,
    },
    rigging: {
      sound: DRUM.shaker,
      part: beat(
        [
          [0, 0, 0.4],
          [4, 0, 0.8],
          [6, 0, 0.35],
          [8, 0, 0.4],
          [12, 0, 0.8],
          [14, 0, 0.4],
        ],
        0.95,
      ),
      pan: 0.2,
      room: 0.2,
    },
    deck: {
      sound: DRUM.hand,
      part: beat(
        [
          [0, 0, 0.6],
          [6, 1, 0.3],
          [8, 0, 0.45],
          [14, 1, 0.3],
        ],
        0.8,
      ),
      room: 0.25,
    },
  },
  levels: layers({
    pad: [0.9, 0.5, 0.4],
    guitar: [0.6, 0.75, 0.7],
    whistle: [0, 0.45, 0.5],
    keel: [0, 0.3, 0.42],
    rigging: [0, 0, 0.13],
    deck: [0, 0, 0.25],
  }),
};
