/*
 * Holds three minor styles as data, each with 6 steps to the bar but not with the same pulse.
 * `quietCove` and `moonlitDeck` have 2 beats of 3 steps, so their beats fall on steps 0 and 3;
 * `tavernEmbers` has 3 beats of 2, on steps 0, 2 and 4. A figure moved from one to the other fits
 * the bar yet loses its accents. `DOMINANT` raises the scale's seventh degree: above the tonic 50
 * its triad is 57, 61 and 64 instead of 57, 60 and 64. It has no length of its own, which is why
 * each cadence spreads it and adds `bars`.
 */
import type { Style } from '../style.ts';
import {
  BASS,
  beat,
  DOMINANT,
  DRUM,
  figure,
  HELD,
  layers,
  MALLET,
  MINOR,
  PADS,
  PLUCK,
  pings,
  triads,
  tune,
} from '../styleKit.ts';

/**
 * The lengths of held notes are in steps as well, and may pass the end of the bar. The harp of
 * `quietCove` holds each note for 4, so the one on step 5 rings 3 steps into the next bar; the
 * guitar of `moonlitDeck` has its notes end by step 6, where the bar does. The harp's tones are
 * looked up by step, 0 to 5 in a list of six, so the fallback to 0 only satisfies the type. A
 * longer bar needs a longer list, or the added steps play the root.
 */
type Music = Omit<Style, 'loudness'>;

/** At anchor where nobody looks: a harp that rolls with the water. */
export const quietCove: Music = {
  ...MINOR,
  ...{ bpm: 44, beats: 2, grid: 3, tonic: 50 },
  chords: [triads(2, 0, 6, 5, 6), triads(2, 0, 3, 5, DOMINANT), triads(2, 0, 2, 6, 0)],
  cadence: { ...DOMINANT, bars: 1 },
  pad: { preset: PADS.warm, anchors: [50, 57, 62] },
  voices: {
    harp: {
      sound: PLUCK.harp,
      part: figure(
        50,
        [0, 1, 2, 3, 4, 5].map((at) => [at, [0, 2, 3, 4, 3, 2][at] ?? 0, at % 3 === 0 ? 0.6 : 0.42, 4]),
        0.9,
      ),
      pan: -0.25,
      room: 0.5,
    },
    air: { sound: HELD.concertina, part: tune([62, 79], [0, 2, 3, 5], 0.5), pan: 0.25, room: 0.55 },
    keel: { sound: BASS, part: figure(33, [[0, 0, 0.7, 5]]), room: 0.1 },
    hull: {
      sound: DRUM.hand,
      part: beat(
        [
          [0, 0, 0.6],
          [3, 1, 0.4],
          [5, 1, 0.25],
        ],
        0.8,
      ),
      room: 0.35,
    },
    shells: pings(MALLET.kalimba, [74, 91], 0.3, 0.65),
  },
  levels: layers({
    pad: [0.9, 0.6, 0.5],
    harp: [0.5, 0.7, 0.65],
    air: [0, 0.5, 0.5],
    keel: [0, 0, 0.38],
    hull: [0, 0, 0.25],
    shells: [0.25, 0.25, 0.25],
  }),
};

/** A slow waltz beside the last of the fire, with rain on the roof. */
export const tavernEmbers: Music = {
  ...MINOR,
  ...{ bpm: 88, beats: 3, grid: 2, tonic: 55 },
  chords: [triads(2, 0, 3, 0, DOMINANT), triads(2, 0, 6, 5, DOMINANT), triads(2, 0, 2, 3, DOMINANT)],
  cadence: { ...DOMINANT, bars: 2 },
  pad: { preset: PADS.warm, anchors: [55, 62] },
  voices: {
    guitar: {
      sound: PLUCK.guitar,
      part: figure(
        50,
        [
          [0, 0, 0.6, 4],
          [2, 1, 0.4, 2],
          [2, 2, 0.4, 2],
          [2, 3, 0.4, 2],
          [4, 1, 0.34, 2],
          [4, 2, 0.34, 2],
          [4, 3, 0.34, 2],
        ],
        0.95,
      ),
      pan: -0.25,
      room: 0.3,
    },
    concertina: { sound: HELD.concertina, part: tune([62, 81], [0, 2, 3, 4], 0.6), pan: 0.25, room: 0.35 },
    cellar: {
      sound: BASS,
      part: figure(33, [
        [0, 0, 0.7, 3],
        [4, 2, 0.4, 1.5],
      ]),
      room: 0.08,
    },
    table: {
      sound: DRUM.hand,
      part: beat(
        [
          [0, 0, 0.5],
          [2, 2, 0.35],
          [4, 2, 0.3],
        ],
        0.85,
      ),
      pan: 0.1,
      room: 0.25,
    },
  },
  levels: layers({
    pad: [0.8, 0.4, 0.35],
    guitar: [0.6, 0.75, 0.7],
    concertina: [0, 0.5, 0.55],
    cellar: [0, 0, 0.38],
    table: [0, 0, 0.28],
  }),
  rain: 0.5,
  sea: true,
};

/** The night watch: a guitar, a flute and a bell far out. */
export const moonlitDeck: Music = {
  ...MINOR,
  ...{ bpm: 40, beats: 2, grid: 3, tonic: 47 },
  chords: [triads(1, 0, 5, 2, 6), triads(2, 0, 5, 3, 4), triads(1, 0, 6, 5, DOMINANT)],
  cadence: { ...DOMINANT, bars: 1 },
  pad: { preset: PADS.hollow, anchors: [47, 54, 62, 66] },
  voices: {
    guitar: {
      sound: PLUCK.guitar,
      part: figure(
        47,
        [
          [0, 0, 0.6, 6],
          [1, 2, 0.4, 4],
          [2, 3, 0.42, 4],
          [3, 4, 0.5, 3],
          [4, 3, 0.4, 2],
          [5, 2, 0.38, 1],
        ],
        0.9,
      ),
      pan: -0.2,
      room: 0.45,
    },
    flute: { sound: HELD.flute, part: tune([66, 85], [0, 2, 3, 4], 0.5), pan: 0.25, room: 0.65 },
    buoy: pings(MALLET.bell, [59, 71], 0.1, 0.9),
    keel: { sound: BASS, part: figure(33, [[0, 0, 0.7, 5]]), room: 0.1 },
  },
  levels: layers({
    pad: [0.9, 0.6, 0.55],
    guitar: [0, 0.7, 0.65],
    flute: [0, 0, 0.5],
    buoy: [0.4, 0.3, 0.25],
    keel: [0, 0.27, 0.34],
  }),
  wind: 0.6,
};
