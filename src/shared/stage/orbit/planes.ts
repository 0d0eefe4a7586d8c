import type { Point3 } from '../tesseract.ts';
import type { Formation } from './formation.ts';

const DEGREE = Math.PI / 180;

interface OrbitalPlane {
  readonly capacity: number;
  /** Where its first seat stands at stage time 0, in radians. */
  readonly phase: number;
  /** In radians a second. */
  readonly rate: number;
  /** Two unit vectors at right angles that span it: x leads right, y down and z toward the viewer. */
  readonly across: Point3;
  readonly down: Point3;
}

/** Tilted away from the viewer by one angle, and then rolled on the screen by the other. */
function plane(phase: number, rate: number, tilt: number, roll: number): OrbitalPlane {
  const [sin, cos] = [Math.sin(roll * DEGREE), Math.cos(roll * DEGREE)];
  const [back, up] = [Math.sin(tilt * DEGREE), Math.cos(tilt * DEGREE)];
  return {
    capacity: 30,
    phase: phase * DEGREE,
    rate: rate * DEGREE,
    across: { x: cos, y: sin, z: 0 },
    down: { x: -sin * up, y: cos * up, z: back },
  };
}

/** The outer orbit, and the one inside it, which turns the other way. */
export const CROWDED_PLANES = [plane(-28, 8, 55, -9), plane(64, -14, 53, -13)] as const;

export const PLANES = {
  maxOrbits: CROWDED_PLANES.length,
  seatsPerOrbit: 30,
  /** The first orbit takes so many before the second opens. */
  crowdedFrom: 24,
} as const;

/** How an orbit widens with its members, in scene pixels. */
export const GROWING_RING = {
  outer: { least: 172, notch: 3.2 },
  inner: { least: 141, notch: 0.9 },
} as const;

export const PLANES_GLYPH_PX = 27;

/** The first orbit's radius with so many on it and no second one. */
export function outerPlaneRadius(count: number): number {
  const { least, notch } = GROWING_RING.outer;
  return least + notch * (Math.min(Math.max(count, 1), PLANES.crowdedFrom) - 1);
}

/** The radius at which an orbit settles, for the counts of the open ones. */
export function planeRadius(orbit: number, counts: readonly number[]): number {
  const count = counts[orbit] ?? 0;
  if (orbit === 0) return outerPlaneRadius(count);
  const { least, notch } = GROWING_RING.inner;
  return least + notch * (Math.min(Math.max(count, 1), PLANES.seatsPerOrbit) - 1);
}

export function projectPlane(orbit: number, angle: number, radius: number): Point3 {
  const { across, down } = planeOf(orbit);
  const [a, d] = [radius * Math.cos(angle), radius * Math.sin(angle)];
  return {
    x: across.x * a + down.x * d,
    y: across.y * a + down.y * d,
    z: across.z * a + down.z * d,
  };
}

/** The spoke from the middle through the point at that angle, and what stands upright on the orbit. */
export function planeAxes(
  orbit: number,
  angle: number,
): { readonly radial: Point3; readonly normal: Point3 } {
  const { across, down } = planeOf(orbit);
  const normal = {
    x: across.y * down.z - across.z * down.y,
    y: across.z * down.x - across.x * down.z,
    z: across.x * down.y - across.y * down.x,
  };
  return { radial: projectPlane(orbit, angle, 1), normal };
}

/** How the crew is divided between the orbits, in the order in which it came. */
export function dividePlanes(count: number): readonly number[] {
  const { crowdedFrom, seatsPerOrbit } = PLANES;
  if (count <= crowdedFrom) return count ? [count] : [];
  const first = Math.max(crowdedFrom, count - seatsPerOrbit);
  return [first, count - first];
}

export const PLANES_FORMATION: Formation = {
  divide: dividePlanes,
  radius: planeRadius,
  phase: (orbit) => planeOf(orbit).phase,
  rate: (orbit) => planeOf(orbit).rate,
  project: projectPlane,
  axes: planeAxes,
  glyph: () => PLANES_GLYPH_PX,
  idleOffset: 0,
  hasPlanes: true,
};

function planeOf(orbit: number): OrbitalPlane {
  return CROWDED_PLANES[orbit] ?? CROWDED_PLANES[0];
}
