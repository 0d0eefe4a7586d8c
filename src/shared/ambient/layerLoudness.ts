// Written by `node scripts/balanceMusic.ts`.

import type { AmbientStyle } from '../looks/ambientStyles.ts';

/** How loud each layer of a style is by itself, in decibels. */
export const LAYER_LOUDNESS: Readonly<Record<AmbientStyle, Readonly<Record<string, number>>>> = {
  'deep-drift': {
    pad: -16.5,
    deep: -18.9,
    lights: -15.1,
    drift: -23.9,
    signal: -24.6,
  },
  'star-cruise': {
    pad: -15.4,
    pulse: -17.5,
    beacon: -20.5,
    horizon: -17.7,
    meter: -57.7,
  },
  'cold-sleep': {
    pad: -17.5,
    left: -20.8,
    right: -16.4,
    frost: -22.7,
    floor: -20.1,
  },
  'quiet-cove': {
    pad: -17.7,
    harp: -22.6,
    air: -23.5,
    keel: -19.4,
    hull: -33.4,
    shells: -21.7,
  },
  'tavern-embers': {
    pad: -18,
    guitar: -24.6,
    concertina: -22.7,
    cellar: -18.6,
    table: -34.7,
  },
  'moonlit-deck': {
    pad: -16.5,
    guitar: -26.1,
    flute: -18.4,
    buoy: -21.8,
    keel: -18.5,
  },
  'harbor-dawn': {
    pad: -16.3,
    keys: -22.7,
    harp: -20.1,
    buoy: -18.8,
    concertina: -22.1,
    quay: -18.7,
  },
  'fair-winds': {
    pad: -15.7,
    guitar: -25.6,
    whistle: -18.5,
    keel: -18.5,
    rigging: -50.2,
    deck: -31.5,
  },
  'wayfinder-night': {
    pad: -17.5,
    kalimba: -22.1,
    paddles: -33,
    flute: -19.8,
    stars: -15.1,
    swell: -18.5,
  },
  'island-morning': {
    pad: -16,
    ukulele: -24.2,
    marimba: -23,
    pan: -19.7,
    sand: -18.3,
    shells: -50.7,
  },
};

/** By how many decibels each crew level of a style is played louder, so that all styles are alike. */
export const LEVEL_TRIMS: Readonly<Record<AmbientStyle, readonly [number, number, number]>> = {
  'deep-drift': [-2.3, -1.6, -1.7],
  'star-cruise': [-1.5, -1.1, -0.8],
  'cold-sleep': [0.5, 0, 0.2],
  'quiet-cove': [-2.2, -1.6, -1.5],
  'tavern-embers': [-0.3, -0.3, -0.2],
  'moonlit-deck': [0.1, -0.7, -0.4],
  'harbor-dawn': [2.2, 0.1, 0],
  'fair-winds': [-1.1, -0.7, -0.3],
  'wayfinder-night': [0.2, -0.7, -0.3],
  'island-morning': [0.6, 0.3, 0.7],
};
