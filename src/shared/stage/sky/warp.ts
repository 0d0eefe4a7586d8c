import { FIDGET_DURATION_MS } from '../clips.ts';
import { clamp01, plateau, smooth } from '../curves.ts';
import type { StagePoint } from '../orbitFrame.ts';
import { type FieldStar, WARP_STARS } from './starField.ts';

export const WARP = {
  durationMs: FIDGET_DURATION_MS.warp,
  warpSpeed: 1,
  /** How many of the stars ahead are drawn. */
  stars: 240,
} as const;

/** The parts of a warp, as shares of its length: it gathers pace, travels, and comes out. */
export const WARP_SCHEDULE = { gather: 0.3, out: 0.74 } as const;
/** The figure draws itself together this long before the stars begin to move. */
export const WARP_LEAD = 420;
/** How far the stage travels in a second at full speed: the stars ahead come round once in 1. */
export const TRAVEL_PER_SECOND = 0.72;
export const TRAVEL_STEPS = 120;
/** The points of a crewmate's trail of light. */
export const TRAIL_POINTS = 9;

/** The pace of a warp at a moment from 0 to 1, as a share of its full speed. */
export function warpSpeed(t: number): number {
  const lead = WARP_LEAD / WARP.durationMs;
  return (
    0.02 * plateau(t, 0, 1, 0.1) +
    0.98 * plateau(t, lead, 1, WARP_SCHEDULE.gather, 1 - WARP_SCHEDULE.out) ** 2
  );
}

/** How far a warp has travelled after each of its steps. */
export const WARP_TRAVEL: readonly number[] = makeTravel();

function makeTravel(): readonly number[] {
  const travel = [0];
  const full = (TRAVEL_PER_SECOND * WARP.warpSpeed * WARP.durationMs) / 1000 / TRAVEL_STEPS;
  for (let index = 1; index <= TRAVEL_STEPS; index++) {
    travel.push((travel[index - 1] ?? 0) + warpSpeed((index - 0.5) / TRAVEL_STEPS) * full);
  }
  return travel;
}

/** How far a warp has travelled at a moment from 0 to 1. */
export function travelAt(t: number): number {
  const place = clamp01(t) * TRAVEL_STEPS;
  const [from = 0, to = from] = WARP_TRAVEL.slice(Math.floor(place), Math.floor(place) + 2);
  return from + (to - from) * (place % 1);
}

/** A star as a stroke of light, in shares of the stage's half diagonal from its middle. */
export interface StarStreak {
  readonly from: StagePoint;
  readonly to: StagePoint;
  readonly light: number;
}

/** The stars of a warp ahead: they come out of the middle and pass by. */
export function starsAhead(t: number): readonly StarStreak[] {
  const [travel, speed] = [travelAt(t), warpSpeed(t)];
  const seen = smooth(t * 12) * smooth((1 - t) * 8);
  return WARP_STARS.head.slice(0, WARP.stars).flatMap(([x, y, along]) => {
    const depth = 1 - ((along + travel) % 1);
    // A star near the end of its way is beside us; one that has just begun it is a speck.
    const place = (z: number) => ({ x: (x * 0.16) / Math.max(0.03, z), y: (y * 0.16) / Math.max(0.03, z) });
    const to = place(depth);
    if (Math.hypot(to.x, to.y) > 1.6) return [];
    return [{ from: place(depth + 0.012 + 0.16 * speed), to, light: seen * smooth((1 - depth) * 3) }];
  });
}

/** The stars of a cruise: they pass from right to left, the near ones faster. */
export function starsAside(t: number): readonly StarStreak[] {
  const [travel, speed] = [travelAt(t), warpSpeed(t)];
  const seen = smooth(t * 12) * smooth((1 - t) * 8);
  return WARP_STARS.side.slice(0, Math.ceil(WARP.stars * 0.6)).map(([x, y, near]: FieldStar) => {
    const at = 1.3 - ((((1.3 - x * 1.3 + travel * 2.2 * near) % 2.6) + 2.6) % 2.6);
    return {
      from: { x: at + 0.006 + 0.34 * speed * near, y },
      to: { x: at, y },
      light: seen * near,
    };
  });
}

/** The trail of a crewmate that rides along: `len` pixels from itself in the unit direction (dx, dy). */
export function trailOf({ x, y }: StagePoint, dx: number, dy: number, len: number): readonly StagePoint[] {
  if (len < 1) return [];
  return Array.from({ length: TRAIL_POINTS }, (_, index) => {
    const far = (index / (TRAIL_POINTS - 1)) * len;
    return { x: x + dx * far, y: y + dy * far };
  });
}
