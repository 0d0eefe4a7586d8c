import type { SteerwrightState } from './machineSnapshot.ts';

/** What the steerwright's figure eases toward while a state holds. */
export interface StateTargets {
  /** How fast it turns through itself, in radians a second. */
  readonly sa: number;
  /** How fast it turns across that. */
  readonly sb: number;
  /** How strongly light runs along its lines, from 0 to 1. */
  readonly pulse: number;
  readonly glow: number;
  /** How much its points flicker. */
  readonly shimmer: number;
  /** How deep it breathes, as a share of its size. */
  readonly breath: number;
  /** How far its inner side is folded into the middle, from 0 to 1. */
  readonly flat: number;
  readonly scale: number;
  /** How far the eyelids hang at rest, from 0 to 1. */
  readonly lidBase: number;
  readonly eyeScale: number;
  /** How much it trembles, as a share of its size. */
  readonly jitter: number;
}

/** Every drawing of the steerwright takes its states from here, that of the phone too. */
export const ZW_STATES: Readonly<Record<SteerwrightState, StateTargets>> = {
  idle: {
    sa: 0.16,
    sb: 0.1,
    pulse: 0,
    glow: 0.5,
    shimmer: 0.25,
    breath: 0.022,
    flat: 0,
    scale: 1,
    lidBase: 0.06,
    eyeScale: 1,
    jitter: 0,
  },
  listening: {
    sa: 0.34,
    sb: 0.04,
    pulse: 0.35,
    glow: 0.72,
    shimmer: 0.5,
    breath: 0.012,
    flat: 0,
    scale: 1.05,
    lidBase: 0,
    eyeScale: 1.14,
    jitter: 0,
  },
  working: {
    sa: 0.42,
    sb: 0.37,
    pulse: 1,
    glow: 0.85,
    shimmer: 0.7,
    breath: 0.014,
    flat: 0.12,
    scale: 1.02,
    lidBase: 0.14,
    eyeScale: 0.96,
    jitter: 0.002,
  },
};
