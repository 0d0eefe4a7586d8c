import { type Clip, FIDGET_DURATION_MS, type Fidget, isFidget } from '../clips.ts';
import { clamp01, plateau } from '../curves.ts';
import type { MachineSnapshot } from '../machineSnapshot.ts';
import { VERTEX_COUNT } from '../tesseract.ts';
import {
  BIG_DIPPER,
  type Constellation,
  ORION,
  placeConstellationVertices,
  type SkyDots,
  type SkyPt,
} from './constellations.ts';
import { STORM_RANK, stormShare } from './meteors.ts';
import { flungBy } from './supernova.ts';

/** The figure's points while a piece takes them into the sky. */
export interface SkyBody {
  readonly points: readonly SkyPt[];
  readonly dots: SkyDots;
  /** How much is left of its own wires, from 0 to 1. */
  readonly wires: number;
  /** How much is seen of its face. */
  readonly face: number;
  readonly lines?: { readonly of: Constellation; readonly share: number };
}

const CONSTELLATIONS: Partial<Readonly<Record<Clip, Constellation>>> = { orion: ORION, dipper: BIG_DIPPER };
const ALL = Array.from({ length: VERTEX_COUNT }, (_, index) => index);

/** Where the clip that plays, or the one that it takes over from, has the figure's points. Nothing where it leaves them alone. */
export function skyBody(
  { clip, clipMs, blend, before }: MachineSnapshot,
  own: readonly SkyPt[],
): SkyBody | undefined {
  if (isFidget(clip)) return bodyIn(clip, clipMs, blend, own);
  if (before && isFidget(before.clip)) return bodyIn(before.clip, before.clipMs, 1 - blend, own);
  return undefined;
}

function bodyIn(fidget: Fidget, ms: number, share: number, own: readonly SkyPt[]): SkyBody | undefined {
  const u = ms / FIDGET_DURATION_MS[fidget];
  const constellation = CONSTELLATIONS[fidget];
  if (constellation) {
    const k = plateau(u, 0.04, 0.97, 0.2, 0.18) * share;
    const { points, dots } = placeConstellationVertices(constellation, own, k);
    return {
      points,
      dots,
      face: 1 - clamp01(k * 1.8),
      wires: (1 - clamp01(k * 2.2)) ** 2,
      lines: { of: constellation, share: clamp01(k * 2 - 1) },
    };
  }
  if (fidget === 'supernova') {
    const points = own.map(({ x, y }, index) => {
      const out = 1 + (flungBy(index, ms) * share) / Math.max(0.2, Math.hypot(x, y));
      return { x: x * out, y: y * out };
    });
    const torn = Math.max(...ALL.map((index) => flungBy(index, ms))) * share;
    return { points, face: 1, dots: plainDots(() => 1), wires: 1 - 0.85 * clamp01(torn * 2.2) };
  }
  if (fidget === 'storm') {
    // Those that are on their way are drawn by the sky.
    const gone = (index: number) => stormShare(ms, STORM_RANK[index] ?? index) * share;
    const most = Math.max(...ALL.map(gone));
    return { points: own, face: 1, dots: plainDots((index) => 1 - gone(index)), wires: 1 - 0.9 * most };
  }
  return undefined;
}

function plainDots(fade: (index: number) => number): SkyDots {
  return { scale: ALL.map(() => 1), fade: ALL.map(fade), white: ALL.map(() => 0) };
}
