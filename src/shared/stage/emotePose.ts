/*
 * Turns an answer and its age in ms into the few pose parts that the answer moves. The age is
 * divided by that answer's length, so the curves run over 0 to 1 and a new length leaves their
 * shape alone. FigureSim joins the result with the clip's pose and eases it through springs, so
 * the body follows these numbers with a lag.
 */
import type { ReplyEmote } from '../words/emotes.ts';
import { arch, plateau } from './curves.ts';
import type { Pose } from './pose.ts';

/** How long each answer's motion takes, in ms. */
export const EMOTE_MS: Readonly<Record<ReplyEmote, number>> = {
  nod: 1300,
  tuck: 1500,
  tick: 1700,
  salute: 1700,
  wave: 1900,
  bow: 1900,
  cheer: 1800,
  wink: 1400,
  ponder: 2600,
  shrug: 1600,
  thanks: 2100,
  laugh: 1800,
};

/** How the steerwright holds itself in an answer that began so many milliseconds ago. */
export function emotePose(emote: ReplyEmote, ms: number): Partial<Pose> {
  // Outside its time an answer yields no parts at all. A nod at 650 ms gives u = 0.5.
  return ms < 0 || ms > EMOTE_MS[emote] ? {} : POSES[emote](ms / EMOTE_MS[emote]);
}

/**
 * Moving parts are back at 0 by u = 1, so nothing jumps when the answer ends. A constant lookX or
 * lookY counts only as far as `look` lets it.
 */
const POSES: Readonly<Record<ReplyEmote, (u: number) => Partial<Pose>>> = {
  nod: (u) => ({
    y: 0.13 * arch(u / 0.4) + 0.08 * arch((u - 0.42) / 0.36),
    pitch: -0.3 * arch(u / 0.4) - 0.2 * arch((u - 0.42) / 0.36),
    smile: plateau(u, 0.1, 1, 0.12, 0.18),
  }),
  // The glance is over at 0.42, just as the lids begin to close.
  tuck: (u) => ({
    gather: 0.2 * arch((u - 0.34) / 0.4),
    y: 0.05 * arch((u - 0.34) / 0.4),
    glow: 0.5 * arch((u - 0.4) / 0.5),
    lookX: 0.8,
    lookY: -0.6,
    look: plateau(u, 0, 0.42, 0.08),
    lids: plateau(u, 0.42, 0.72, 0.08),
  }),
  tick: (u) => ({
    y: -0.12 * arch(u / 0.5),
    stretch: 0.05 * arch(u / 0.5),
    glow: 0.5 * arch(u),
    smile: plateau(u, 0.12, 1, 0.1, 0.16),
  }),
  salute: (u) => ({
    stretch: 0.09 * plateau(u, 0.05, 0.85, 0.1),
    y: -0.05 * plateau(u, 0.05, 0.85, 0.1),
    lean: -0.07 * plateau(u, 0.12, 0.62, 0.1),
    wide: 0.1 * plateau(u, 0.05, 0.8, 0.1),
    look: plateau(u, 0, 0.9, 0.08),
  }),
  wave: (u) => ({
    lean: 0.14 * Math.sin(u * 22) * plateau(u, 0.05, 0.92, 0.12),
    y: -0.04 * arch(u),
    smile: plateau(u, 0.08, 1, 0.1, 0.16),
  }),
  // The lids open from 0.6 on, before the body starts to rise at 0.66.
  bow: (u) => ({
    y: 0.16 * plateau(u, 0.06, 0.86, 0.2),
    pitch: -0.62 * plateau(u, 0.06, 0.86, 0.2),
    stretch: -0.08 * plateau(u, 0.06, 0.86, 0.2),
    lids: plateau(u, 0.14, 0.72, 0.12),
  }),
  // The negative stretch from 0.38 to 0.5 spans the landing at 0.42 and the next leap at 0.44.
  // `turn` is a speed that FigureSim adds up over time.
  cheer: (u) => ({
    y: -0.24 * arch(u / 0.42) - 0.12 * arch((u - 0.44) / 0.32),
    stretch: 0.1 * arch(u / 0.42) - 0.1 * arch((u - 0.38) / 0.12),
    turn: 4 * arch(u / 0.6),
    gather: -0.1 * arch(u / 0.6),
    glow: 0.7 * arch(u),
    smile: plateau(u, 0.05, 1, 0.08, 0.14),
  }),
  wink: (u) => ({
    wink: plateau(u, 0.2, 0.66, 0.08),
    lean: 0.1 * plateau(u, 0.14, 0.78, 0.14),
    look: plateau(u, 0.05, 0.85, 0.1),
  }),
  ponder: (u) => ({
    lookX: 0.75,
    lookY: -0.9,
    look: plateau(u, 0.02, 0.92, 0.07),
    lean: -0.11 * plateau(u, 0.04, 0.92, 0.12),
    lids: 0.22 * plateau(u, 0.08, 0.85, 0.1),
  }),
  shrug: (u) => ({
    y: -0.08 * plateau(u, 0.1, 0.68, 0.14),
    stretch: -0.14 * plateau(u, 0.1, 0.68, 0.14),
    lean: 0.12 * plateau(u, 0.16, 0.72, 0.14),
    lookX: 0.8,
    lookY: -0.2,
    look: plateau(u, 0.06, 0.78, 0.1),
    lids: 0.2 * plateau(u, 0.1, 0.7, 0.1),
  }),
  thanks: (u) => ({
    y: 0.06 * arch(u / 0.5),
    lean: 0.09 * plateau(u, 0.08, 0.9, 0.16),
    heat: 0.22 * arch(u),
    glow: 0.4 * arch(u),
    smile: plateau(u, 0.06, 1, 0.1, 0.14),
  }),
  // 38 is twice 19, so each hop gets one whole stretch and squash.
  laugh: (u) => ({
    y: -0.07 * Math.abs(Math.sin(u * 19)) * plateau(u, 0.04, 0.85, 0.08, 0.25),
    stretch: 0.05 * Math.sin(u * 38) * plateau(u, 0.04, 0.85, 0.08, 0.25),
    pitch: 0.2 * plateau(u, 0.04, 0.85, 0.12),
    smile: plateau(u, 0.04, 1, 0.08, 0.14),
  }),
};
