import { arch, clamp01, easeOut, smooth } from './curves.ts';

/** The belt lies down on the figure, holds while the conversation is shortened, and lets go. */
const DRAW_MS = 900;
const CLOSE_MS = 1100;

/** Motes of what was said fly in while it holds, one from each place in turn. */
const MOTE_SLOTS = 7;
const MOTE_FLIGHT_S = 1.5;

/** One moment of the look that lies over a steerwright whose conversation is being shortened. */
export interface CinchFrame {
  readonly phase: 'draw' | 'hold' | 'close';
  /** How far the phase has come, from 0 to 1; while it holds, 1. */
  readonly k: number;
  /** How much is seen of it, from 0 to 1. */
  readonly vis: number;
  /** How far the belt stands off the figure: 1 far out, 0 tight. */
  readonly lift: number;
  /** Seconds since the belt lay down. */
  readonly holdS: number;
  /** How tightly it holds the figure, from 0 to 1. */
  readonly u: number;
}

/** Tells when the look begins and ends, by what each read of the window's state says. */
export class CinchClock {
  /** The starts that it has counted. */
  seen: number;
  at = Number.NEGATIVE_INFINITY;
  /** How long the shortening took; null while it goes on. */
  endedAt: number | null = 0;

  /** Starts that were heard before play nothing. */
  constructor(starts: number) {
    this.seen = starts;
  }

  update(now: number, folding: boolean, starts: number): void {
    const isRunning = this.endedAt === null;
    if (starts !== this.seen || (folding && !isRunning)) {
      this.seen = starts;
      this.at = now;
      this.endedAt = null;
    }
    if (!folding && this.endedAt === null) this.endedAt = now - this.at;
  }

  frame(now: number): CinchFrame | null {
    return cinchFrame(now - this.at, this.endedAt);
  }
}

/** A shortening that was over at once still plays whole. Nothing is drawn before one, and after its close. */
export function cinchFrame(ms: number, endedAt: number | null): CinchFrame | null {
  if (!(ms >= 0) || ms === Number.POSITIVE_INFINITY) return null;
  const holdS = Math.max(0, ms - DRAW_MS) / 1000;
  if (ms < DRAW_MS) {
    const k = ms / DRAW_MS;
    return { phase: 'draw', k, vis: smooth(k * 2), lift: 1 - easeOut(k), holdS, u: smooth(k * 1.4 - 0.4) };
  }
  const closing = endedAt === null ? -1 : ms - Math.max(endedAt, DRAW_MS);
  if (closing < 0) return { phase: 'hold', k: 1, vis: 1, lift: 0, holdS, u: 1 };
  if (closing >= CLOSE_MS) return null;
  const k = closing / CLOSE_MS;
  return { phase: 'close', k, vis: 1 - smooth(k), lift: easeOut(k) * 0.6, holdS, u: 1 - easeOut(k * 1.6) };
}

export interface CinchMote {
  /** Where it comes from: its place among those round the figure. */
  readonly slot: number;
  /** How far it has flown, from 0 to 1. */
  readonly u: number;
}

/** The motes in flight, and the light of the one that has just arrived, from 0 to 1. */
export function cinchMotes({ phase, holdS, vis }: CinchFrame): {
  readonly motes: readonly CinchMote[];
  readonly arrival: number;
} {
  if (phase === 'draw') return { motes: [], arrival: 0 };
  const gap = MOTE_FLIGHT_S / MOTE_SLOTS;
  const motes = Array.from({ length: MOTE_SLOTS }, (_, slot) => {
    const flown = holdS - slot * gap;
    return { slot: (slot * 3) % MOTE_SLOTS, u: flown < 0 ? 0 : (flown / MOTE_FLIGHT_S) % 1 };
  }).filter(({ u }) => u > 0);
  const sinceArrival = clamp01(((holdS - MOTE_FLIGHT_S) % gap) / gap);
  return { motes, arrival: holdS < MOTE_FLIGHT_S ? 0 : arch(0.5 + sinceArrival / 2) * vis };
}
