import { plateau } from '../curves.ts';
import { releaseAfter } from './release.ts';

export const CREW_RUSH = {
  /** How many times faster the crew goes round at the height of the black hole. */
  peak: 36,
  /** The moment that a streak of speed covers. */
  streakSeconds: 0.11,
  /** The longest streak, in radians. */
  streakMaxRad: 1.15,
} as const;

/** The black hole winds up over its first part, and unwinds over its last. */
const WIND_UP = 0.05;
const UNWIND_FROM = 0.8;
/** Below this share of the rush nobody sees a streak. */
const SEEN_FROM = 0.012;

/** How hard the black hole pulls the crew along. */
export class CrewRush {
  #rush = 0;
  #readAt = Number.NEGATIVE_INFINITY;

  /** Called for each frame while the black hole plays, with when it began and how long it takes. Answers the rush, from 0 to 1. */
  playing(start: number, length: number, now: number): number {
    this.#rush = plateau((now - start) / length, 0, 1, WIND_UP, 1 - UNWIND_FROM);
    this.#readAt = now;
    return this.#rush;
  }

  /** The rush now: cut short, it lets go instead of stopping dead. */
  at(now: number): number {
    return this.#rush * releaseAfter(now - this.#readAt);
  }
}

/** What multiplies the crew's speed at a rush. */
export function rushFactor(rush: number): number {
  return 1 + (CREW_RUSH.peak - 1) * rush;
}

/** The arc that a crewmate's streak covers at an angular speed in radians a second, in radians. */
export function streakArc(speed: number, rush: number): number {
  if (rush < SEEN_FROM) return 0;
  return Math.min(CREW_RUSH.streakMaxRad, Math.abs(speed) * CREW_RUSH.streakSeconds * rush);
}
