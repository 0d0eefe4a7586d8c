/*
 * Builds small wire shapes from lists of corners, one for each level of model strength and a plain
 * one for a model not yet known. Each list goes through `solid`, which scales it to a radius of 1
 * and finds the edges by distance, so no edge is written by hand. All of it runs once as the
 * module loads, so the constants that the lists use must stand above them, while `solid` may stand
 * below.
 */
import type { IntelligenceLevel } from '../../../shared/records/workShape.ts';
import type { Point3 } from '../../../shared/stage/tesseract.ts';

/** A wire solid within a radius of 1. */
export interface Solid {
  readonly points: readonly Point3[];
  readonly edges: readonly (readonly [from: number, to: number])[];
}

type Corner = readonly [x: number, y: number, z: number];

const GOLDEN = (1 + Math.sqrt(5)) / 2;
const SIGNS = [-1, 1] as const;

/** The stronger a crewmate's model, the richer its solid. */
export const SOLIDS: Readonly<Record<IntelligenceLevel, Solid>> = {
  low: solid([
    [1, 1, 1],
    [1, -1, -1],
    [-1, 1, -1],
    [-1, -1, 1],
  ]),
  medium: solid(SIGNS.flatMap((x) => SIGNS.flatMap((y) => SIGNS.map((z): Corner => [x, y, z])))),
  high: solid(
    SIGNS.flatMap((sign): readonly Corner[] => [
      [sign, 0, 0],
      [0, sign, 0],
      [0, 0, sign],
    ]),
  ),
  premium: solid(
    SIGNS.flatMap((one) =>
      SIGNS.flatMap((other): readonly Corner[] => [
        [0, one, other * GOLDEN],
        [one, other * GOLDEN, 0],
        [other * GOLDEN, 0, one],
      ]),
    ),
  ),
};

/** Stands for a crewmate whose model isn't known yet. */
export const PLAIN_SOLID: Solid = solid([
  [0, 1, 0],
  [0, -1, 0],
  ...[0, 1, 2].map((third): Corner => {
    const angle = (third * 2 * Math.PI) / 3;
    // With a ring of 0.72 the slanted edges are about 1.232 long and the ring's own about 1.247.
    // Both pass the 5 percent limit in `solid`, which gives nine edges; another radius could lose
    // one kind.
    return [0.72 * Math.cos(angle), 0, 0.72 * Math.sin(angle)];
  }),
]);

/** Joins the corners that lie nearest to each other. */
function solid(corners: readonly Corner[]): Solid {
  const largest = Math.max(...corners.map((corner) => Math.hypot(...corner)));
  const points = corners.map(([x, y, z]) => ({ x: x / largest, y: y / largest, z: z / largest }));
  const ways = points.flatMap((from, index) =>
    points.slice(index + 1).map((to, after) => ({
      edge: [index, index + 1 + after] as const,
      length: Math.hypot(from.x - to.x, from.y - to.y, from.z - to.z),
    })),
  );
  const shortest = Math.min(...ways.map(({ length }) => length));
  // A cube's sides are 1.155 after scaling, so the limit is 1.212 and the face diagonals of 1.633
  // drop out, leaving 12 edges. The margin also absorbs rounding.
  return { points, edges: ways.filter(({ length }) => length < shortest * 1.05).map(({ edge }) => edge) };
}
