/*
 * Turns a clip and the time it has played into the pose fields that the clip moves. The clip's
 * length turns milliseconds into a share u, and its motion in the table computes the fields from
 * u, from seconds, or from both. Clips with a length mostly shape their movement over u, so that
 * it stretches with the length; endless ones swing by seconds alone. Nothing is kept between
 * calls, so the same clip and time give the same pose.
 */
import { type Clip, FIDGET_DURATION_MS } from './clips.ts';
import { arch, easeOut, plateau, smooth } from './curves.ts';
import type { Pose } from './pose.ts';

/** How long each clip plays before the one that its state rests in takes over. Those without a length play on. */
export const CLIP_MS: Readonly<Record<Clip, number>> = {
  attend: 900,
  release: 800,
  intake: 700,
  engage: 1100,
  settle: 1500,
  hail: 1900,
  burst: 1300,
  drift: Number.POSITIVE_INFINITY,
  tangle: Number.POSITIVE_INFINITY,
  dip: 1300,
  snap: 800,
  mark: 900,
  stow: 900,
  blush: 2200,
  return: 1200,
  ...FIDGET_DURATION_MS,
};

/** How the steerwright holds itself in a clip that has played for so many milliseconds. */
export function clipPose(clip: Clip, ms: number): Partial<Pose> {
  // An endless clip gets a share of 0 throughout, so its motion has to go by seconds.
  const length = CLIP_MS[clip];
  // For attend, 450 ms of 900 gives u = 0.5 and s = 0.45. The share is not capped: 1800 ms would
  // give 2, so a caller has to change clips by the length.
  return POSES[clip](Number.isFinite(length) ? ms / length : 0, ms / 1000);
}

/** Takes how much of the clip has played, from 0 to 1, and for how many seconds. */
type ClipMotion = (u: number, s: number) => Partial<Pose>;

/**
 * Two clips share this motion; it goes by the share alone, so it fits whatever length each has.
 */
const STARGAZING: ClipMotion = (u) => ({
  glow: 0.2 * arch(u),
  lids: plateau(u, 0.02, 0.98, 0.08),
  turn: -0.14 * plateau(u, 0.05, 0.95, 0.1),
});

/** The eyes go with what passes above. */
const WATCHING: ClipMotion = (u) => ({
  lookX: 1 - 2 * ((u * 3) % 1),
  lookY: -0.6,
  look: plateau(u, 0.05, 0.92, 0.06),
  pitch: 0.2 * plateau(u, 0.05, 0.92, 0.1),
  wide: 0.14 * plateau(u, 0.05, 0.9, 0.1),
  smile: plateau(u, 0.9, 1, 0.05),
});

/**
 * The first gather ends at u = 0.16, just after the opposite one sets in at 0.14, so one runs into
 * the other.
 */
const TRAVELLING: ClipMotion = (u) => ({
  gather: 0.14 * arch(u / 0.16) - 0.06 * plateau(u, 0.14, 0.86, 0.08),
  stretch: 0.06 * plateau(u, 0.14, 0.86, 0.08),
  turn: 3 * plateau(u, 0.1, 0.85, 0.12),
  glow: 0.6 * plateau(u, 0.08, 0.88, 0.1),
  lids: 0.3 * plateau(u, 0.12, 0.84, 0.08),
  lookY: -0.2,
  look: plateau(u, 0.05, 0.9, 0.1),
});

/**
 * Keyed by every clip, so that a new one without a motion does not compile. A motion names only
 * the fields it moves.
 */
const POSES: Readonly<Record<Clip, ClipMotion>> = {
  attend: (u) => ({ size: 0.05 * arch(u), y: -0.06 * arch(u), wide: 0.2 * arch(u), glow: 0.3 * arch(u) }),
  release: (u) => ({ size: -0.04 * arch(u), glow: 0.25 * arch(u), lids: 0.5 * arch(u * 1.4) }),
  intake: (u) => ({
    gather: 0.14 * arch(u),
    y: 0.05 * arch(u),
    lids: 0.7 * arch(u * 1.5),
    glow: 0.4 * arch(u),
  }),
  // The second gather starts at u = 0.5, before the first has run out at 0.625. Heat has risen in
  // full by half the clip, 550 ms.
  engage: (u) => ({
    gather: 0.2 * arch(u * 1.6) - 0.08 * arch((u - 0.5) * 2),
    turn: 3.4 * arch(u),
    glow: 0.5 * arch(u),
    heat: 0.5 * smooth(u * 2),
    wide: 0.16 * arch(u),
    lookY: -0.5,
    look: 0.7 * arch(u),
  }),
  settle: (u) => ({
    y: 0.05 * arch(u),
    size: -0.03 * arch(u * 1.4),
    lids: 0.75 * arch(u * 1.3),
    smile: 0.8 * arch(u),
    heat: 0.3 * (1 - smooth(u)),
  }),
  // The lids open from u = 0.35 to 0.55, which is 665 to 1045 ms, and the smile starts only then.
  hail: (u) => ({
    gather: 0.85 * (1 - easeOut(u * 1.7)),
    turn: 5 * (1 - easeOut(u * 1.4)),
    size: 0.06 * arch((u - 0.3) / 0.5),
    glow: 0.7 * arch(u),
    lids: 1 - smooth((u - 0.35) / 0.2),
    smile: plateau(u, 0.55, 1, 0.12, 0.15),
    lean: 0.1 * arch((u - 0.5) / 0.45),
  }),
  // A large hop and then a small one: the first runs out at u = 0.625, about where the second
  // begins at 0.62.
  burst: (u) => ({
    y: -0.22 * arch(u * 1.6) - 0.06 * arch((u - 0.62) / 0.3),
    stretch: -0.12 * arch(u / 0.16) + 0.1 * arch((u - 0.1) / 0.4),
    gather: -0.16 * arch(u * 1.5),
    turn: 5 * arch(u),
    glow: 0.8 * arch(u),
    smile: plateau(u, 0.05, 1, 0.1, 0.2),
  }),
  // The rates differ, so the fields don't swing in step: y comes round in about 7.8 seconds, yaw
  // in about 21.7.
  drift: (_u, s) => ({
    x: 0.018 * Math.sin(s * 0.53),
    y: 0.03 * Math.sin(s * 0.81),
    lean: 0.035 * Math.sin(s * 0.37 + 1),
    yaw: 0.12 * Math.sin(s * 0.29),
  }),
  // The cube keeps the sign but holds the eyes near the middle for longer: a sine of 0.5 gives
  // lookX 0.1, not 0.4. Heat swings between 0.32 and 0.52.
  tangle: (_u, s) => ({
    lean: 0.06 * Math.sin(s * 0.9),
    yaw: 0.22 * Math.sin(s * 0.7),
    pitch: 0.1 * Math.sin(s * 1.1),
    gather: 0.05 + 0.05 * Math.sin(s * 1.7),
    heat: 0.42 + 0.1 * Math.sin(s * 1.3),
    lookX: 0.8 * Math.sin(s * 0.62) ** 3,
    lookY: -0.35 + 0.25 * Math.sin(s * 0.44),
    look: 0.62,
  }),
  // Heat stays at 0.42, the middle of tangle's swing; snap rises from the same value.
  dip: (u) => ({
    y: 0.09 * arch(u),
    pitch: -0.22 * arch(u),
    gather: 0.1 * arch(u),
    heat: 0.42,
    lids: 0.35 * plateau(u, 0.1, 0.9, 0.2),
    lookY: 0.8,
    look: 0.8 * arch(u),
  }),
  snap: (u) => ({
    y: -0.09 * arch(u * 1.4),
    gather: -0.1 * arch(u * 1.5),
    glow: 0.7 * arch(u),
    heat: 0.42 + 0.3 * arch(u),
    wide: 0.28 * arch(u),
  }),
  // What it does toward the crewmate comes from the send-off itself.
  mark: (u) => ({ gather: 0.12 * arch(u * 2), wide: 0.1 * arch(u) }),
  stow: (u) => ({
    gather: 0.16 * arch(u * 1.5),
    size: 0.07 * arch((u - 0.25) / 0.7),
    glow: 0.6 * arch(u),
    smile: plateau(u, 0.1, 1, 0.12, 0.2),
  }),
  blush: (u, s) => ({
    heat: 0.32 * plateau(u, 0, 1, 0.2, 0.3),
    lean: 0.09 * plateau(u, 0.05, 0.95, 0.2),
    y: 0.03 * arch(u),
    smile: plateau(u, 0.08, 0.94, 0.1, 0.15),
    lookX: 0.7 + 0.1 * Math.sin(s * 3),
    lookY: 0.5,
    look: 0.9 * plateau(u, 0, 0.9, 0.15),
  }),
  // The factor 1 - u damps the sway and brings lean to 0 at the end, wherever the sine stands by
  // then.
  return: (u) => ({
    lids: 0.6 * arch(u * 1.6),
    lean: 0.07 * Math.sin(u * 9) * (1 - u),
    glow: 0.3 * arch(u),
    smile: plateau(u, 0.4, 1, 0.15, 0.2),
  }),

  // Subtracting the second plateau from the first turns the same movement the other way. The eyes
  // lead: they set off at 0.06 and 0.48, the body at 0.12 and 0.54.
  wander: (u) => ({
    // There, a moment's rest, the other way, and home.
    lookX: 1.1 * (plateau(u, 0.06, 0.42, 0.07) - plateau(u, 0.48, 0.86, 0.07)),
    lookY: -0.4 * plateau(u, 0.06, 0.42, 0.07) + 0.3 * plateau(u, 0.48, 0.86, 0.07),
    look: plateau(u, 0.03, 0.94, 0.05),
    yaw: 0.42 * (plateau(u, 0.12, 0.44, 0.1) - plateau(u, 0.54, 0.88, 0.1)),
    lean: 0.08 * (plateau(u, 0.12, 0.44, 0.1) - plateau(u, 0.54, 0.88, 0.1)),
  }),
  // Squaring makes the spin gather speed late: where arch gives 0.5, turn is 1.75 and not 3.5.
  turnout: (u) => ({
    turn: 7 * arch(u) ** 2,
    gather: 0.12 * arch(u * 3) - 0.08 * arch((u - 0.3) / 0.6),
    glow: 0.35 * arch(u),
    lids: plateau(u, 0.1, 0.72, 0.1),
    smile: plateau(u, 0.78, 1, 0.08),
  }),
  // JUGGLE_TURN is declared further down, which works because it is read only when the motion is
  // called. One round takes about 2.2 seconds.
  juggle: (u, s) => ({
    // The eyes follow the spark round.
    lookX: 1.1 * Math.cos(s * JUGGLE_TURN),
    lookY: 0.75 * Math.sin(s * JUGGLE_TURN),
    look: plateau(u, 0.05, 0.93, 0.06),
    lean: 0.05 * Math.cos(s * JUGGLE_TURN) * plateau(u, 0.05, 0.93, 0.08),
    smile: plateau(u, 0.9, 1, 0.04),
  }),
  yawn: (u) => ({
    stretch: 0.14 * plateau(u, 0.12, 0.52, 0.18, 0.1),
    size: 0.05 * plateau(u, 0.12, 0.52, 0.18, 0.1),
    pitch: 0.28 * plateau(u, 0.12, 0.52, 0.18, 0.1),
    lids: 0.92 * plateau(u, 0.04, 0.62, 0.14, 0.08),
    glow: -0.25 * plateau(u, 0.05, 0.6, 0.15),
    // Shakes itself awake.
    lean: 0.11 * Math.sin(u * 78) * plateau(u, 0.66, 0.86, 0.04, 0.1),
    wide: 0.12 * plateau(u, 0.7, 1, 0.05, 0.15),
  }),
  orion: STARGAZING,
  dipper: STARGAZING,
  shower: WATCHING,
  fireball: WATCHING,
  storm: (u) => ({
    gather: -0.1 * plateau(u, 0.04, 0.9, 0.06),
    turn: 1.6 * arch(u),
    glow: 0.4 * arch(u),
    wide: 0.2 * plateau(u, 0.04, 0.88, 0.06),
  }),
  warp: TRAVELLING,
  cruise: TRAVELLING,
  blackhole: (u) => ({
    gather: 0.62 * plateau(u, 0, 1, 0.08, 0.2),
    turn: 7 * plateau(u, 0, 1, 0.1, 0.2),
    glow: 0.3 * plateau(u, 0, 1, 0.05, 0.2),
    heat: 0.6 * plateau(u, 0, 1, 0.12, 0.25),
    lids: plateau(u, 0.01, 0.9, 0.03, 0.08),
  }),
  // Gather changes sign around u = 0.16, where the pull inward gives way to the push outward.
  supernova: (u) => ({
    gather: 0.75 * plateau(u, 0, 0.17, 0.14, 0.012) - 0.3 * plateau(u, 0.16, 0.5, 0.02, 0.3),
    turn: 7 * plateau(u, 0, 0.2, 0.12, 0.05),
    glow: 1.1 * plateau(u, 0.02, 0.42, 0.13, 0.24),
    heat: 0.8 * plateau(u, 0, 0.5, 0.12, 0.3),
    lids: plateau(u, 0.01, 0.8, 0.04, 0.08),
    smile: plateau(u, 0.88, 1, 0.05),
  }),
};

/** How fast the spark of its play goes round, in radians a second. */
export const JUGGLE_TURN = 2.9;
