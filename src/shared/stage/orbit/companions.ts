import type { Point3 } from '../tesseract.ts';
import { planeAxes } from './planes.ts';

/** How the crew's relations are drawn: who reviews or waits for somebody travels round them. */
export const DEPENDENCY_VISUAL = {
  /** In scene pixels. */
  radiusPx: 64,
  degPerSec: 12,
  /** More than these would hide whom they circle: then none does. */
  maxCompanions: 3,
} as const;

/** A crewmate that waits for others. */
export interface CrewWait {
  readonly waiterId: string;
  /** A satellite circles the one that it waits for; a tether keeps its own seat. */
  readonly mode: 'satellite' | 'tether';
  readonly blockerId: string;
  /** All whom it waits for. */
  readonly arrows: readonly string[];
}

/** Where somebody stands beside the one whom they circle, in the space of the orbits. */
export function satelliteOffset(
  orbit: number,
  angle: number,
  phase: number,
  radius: number = DEPENDENCY_VISUAL.radiusPx,
  axes = planeAxes(orbit, angle),
): Point3 {
  const { radial, normal } = axes;
  const [out, up] = [radius * Math.cos(phase), radius * Math.sin(phase)];
  return {
    x: radial.x * out + normal.x * up,
    y: radial.y * out + normal.y * up,
    z: radial.z * out + normal.z * up,
  };
}

/** The place of one of `count` on their circle at a stage time; on a still nobody travels. */
export function satellitePhase(
  index: number,
  count: number,
  now: number,
  settled: boolean,
  degPerSec: number = DEPENDENCY_VISUAL.degPerSec,
): number {
  const travel = settled ? 0 : (now / 1000) * (Math.PI / 180) * degPerSec;
  return 1.2 + (index / Math.max(1, count)) * 2 * Math.PI + travel;
}

export interface Relations {
  /** Who may sit on an orbit, in the order in which they came. */
  readonly seated: readonly string[];
  /** The builder of each reviewer. */
  readonly reviews: ReadonlyMap<string, string>;
  readonly waits: ReadonlyMap<string, CrewWait>;
  /** Whether the one may circle the other, as far as their places go. */
  readonly areTogether: (companion: string, host: string) => boolean;
}

/**
 * Whom each companion circles. Nobody is circled who circles somebody themselves, and where relations lead in a ring, the
 * one that comes last in it keeps its seat.
 */
export function companionsOf({
  seated,
  reviews,
  waits,
  areTogether,
}: Relations): ReadonlyMap<string, string> {
  const present = new Set(seated);
  const asked = new Map<string, string>();
  for (const id of seated) {
    const wait = waits.get(id);
    const host = wait ? (wait.mode === 'satellite' ? wait.blockerId : undefined) : reviews.get(id);
    if (host === undefined || host === id || !present.has(host) || !areTogether(id, host)) continue;
    // A builder that waits for its own reviewer is circled by it.
    if (wait && reviews.get(host) === id) continue;
    asked.set(id, host);
  }
  const crowds = Map.groupBy(asked.keys(), (id) => asked.get(id) ?? id);
  // Undefined while it is being found out.
  const known = new Map<string, boolean | undefined>();
  const doesCircle = (id: string): boolean => {
    const host = asked.get(id);
    const isCrowded = host !== undefined && (crowds.get(host)?.length ?? 0) > DEPENDENCY_VISUAL.maxCompanions;
    if (!known.has(id)) {
      known.set(id, undefined);
      const isRing = host !== undefined && known.has(host) && known.get(host) === undefined;
      known.set(id, host !== undefined && !isCrowded && !isRing && !doesCircle(host));
    }
    return known.get(id) ?? false;
  };
  return new Map([...asked].filter(([id]) => doesCircle(id)));
}
