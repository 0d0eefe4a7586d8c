/** A point in the room of the figure: its radius is 1, x leads right, y down and z toward the viewer. */
export interface Point3 {
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

export const VERTEX_COUNT = 16;

/** Two points are joined where they differ in one of their four coordinates. */
export const WIRES: readonly (readonly [from: number, to: number])[] = Array.from(
  { length: VERTEX_COUNT },
  (_, from) => [1, 2, 4, 8].filter((bit) => !(from & bit)).map((bit) => [from, from | bit] as const),
).flat();

/** The squares between the wires, each as its corners in order. */
export const PANES: readonly (readonly number[])[] = Array.from({ length: VERTEX_COUNT }, (_, corner) =>
  [3, 5, 9, 6, 10, 12]
    .filter((bits) => !(corner & bits))
    .map((bits) => {
      const one = bits & -bits;
      return [corner, corner | one, corner | bits, corner | (bits ^ one)];
    }),
).flat();

/** How the figure is turned, in radians. */
export interface Turn {
  /** Through itself: its inner side comes out and its outer side goes in. */
  readonly a: number;
  /** Through itself, across that. */
  readonly b: number;
  readonly yaw: number;
  readonly pitch: number;
}

/** From how far away the fourth direction is looked along: the nearer, the larger the outer side beside the inner one. */
const FAR_4 = 1.55;
/** Makes the reach of the outer side the figure's radius, and a little more. */
const FIT = 0.88;

/** The vertices as they stand after a turn. `fold` draws the inner side into the middle, up to 1. */
export function placeVertices(turn: Turn, fold = 0): readonly Point3[] {
  const [sinA, cosA] = [Math.sin(turn.a), Math.cos(turn.a)];
  const [sinB, cosB] = [Math.sin(turn.b), Math.cos(turn.b)];
  const [sinYaw, cosYaw] = [Math.sin(turn.yaw), Math.cos(turn.yaw)];
  const [sinPitch, cosPitch] = [Math.sin(turn.pitch), Math.cos(turn.pitch)];
  const points = Array.from({ length: VERTEX_COUNT }, (_, index) => {
    const side = (bit: number) => (index & bit ? 0.5 : -0.5);
    // Through itself, in the planes of z with w and of y with w.
    const z0 = side(4) * cosA - side(8) * sinA;
    const w0 = side(4) * sinA + side(8) * cosA;
    const y0 = side(2) * cosB - w0 * sinB;
    const w = side(2) * sinB + w0 * cosB;
    const near = ((FIT * FAR_4) / (FAR_4 - w)) * (1 - fold * Math.max(0, 0.5 - w) * 0.8);
    // As a whole, in space.
    const x1 = side(1) * cosYaw + z0 * sinYaw;
    const z1 = z0 * cosYaw - side(1) * sinYaw;
    const y2 = y0 * cosPitch - z1 * sinPitch;
    const z2 = y0 * sinPitch + z1 * cosPitch;
    return { x: x1 * near, y: y2 * near, z: z2 * near };
  });
  // What comes near takes the whole aside: its middle stays where it is.
  const middle = (part: keyof Point3) => points.reduce((sum, point) => sum + point[part], 0) / points.length;
  const [x, y, z] = [middle('x'), middle('y'), middle('z')];
  return points.map((point) => ({ x: point.x - x, y: point.y - y, z: point.z - z }));
}
