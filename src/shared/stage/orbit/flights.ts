import { clamp01, easeOut, smooth } from '../curves.ts';
import type { LeaveMode } from '../orbitFrame.ts';
import type { Point3 } from '../tesseract.ts';
import { scale } from './body.ts';

/** How a crewmate looks on its way. */
export interface Flight {
  readonly point: Point3;
  readonly unfold: number;
  readonly spark: number;
  readonly alpha: number;
}

/** Nobody flies quite straight: this is how far a way bends, as a share of its length. */
const BEND = 0.16;
/** A fall from farther away takes longer, so that nobody is seen to jump. */
const LONG_FALL_PX = 290;

/** From the core out to a seat, which may move: a spark that becomes a solid. `t` goes from 0 to 1. */
export function outward(seat: Point3, t: number): Flight {
  const way = easeOut(t);
  const unfold = smooth((t - 0.58) / 0.42);
  return { point: bent(seat, way), unfold, spark: 1 - smooth((t - 0.5) / 0.42), alpha: 1 };
}

/** Home into the core, folded to a spark; or fading on the spot. */
export function leaving(from: Point3, mode: LeaveMode, t: number): Flight {
  if (mode === 'away') {
    return { point: from, unfold: 1 - 0.5 * smooth(t), spark: 0, alpha: 1 - smooth(t) };
  }
  const way = 1 - smooth(t);
  return {
    point: bent(from, way),
    unfold: 1 - smooth(t / 0.45),
    spark: smooth((t - 0.15) / 0.35),
    alpha: 1 - smooth((t - 0.88) / 0.12),
  };
}

export function fallMs({ x, y }: Point3, homeMs: number): number {
  return homeMs * Math.max(1, Math.hypot(x, y) / LONG_FALL_PX);
}

/** Between two places that may both move, `t` from 0 to 1. */
export function carried(from: Point3, to: Point3, t: number): Point3 {
  const way = smooth(clamp01(t));
  return {
    x: from.x + (to.x - from.x) * way,
    y: from.y + (to.y - from.y) * way,
    z: from.z + (to.z - from.z) * way,
  };
}

function bent(end: Point3, way: number): Point3 {
  const aside = BEND * Math.sin(Math.PI * way);
  const { x, y, z } = scale(end, way);
  return { x: x - end.y * aside, y: y + end.x * aside, z };
}
