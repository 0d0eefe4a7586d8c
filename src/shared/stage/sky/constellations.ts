import { clamp01, lerp, smooth } from '../curves.ts';
import { VERTEX_COUNT } from '../tesseract.ts';

/** A place in the sky, in the figure's radii from its middle. */
export interface SkyPt {
  readonly x: number;
  readonly y: number;
}

/** A figure of the night sky with a star for each of the steerwright's vertices. */
export interface Constellation {
  /** Right, down, and how bright: 1 for the brightest. */
  readonly stars: readonly (readonly [x: number, y: number, light: number])[];
  readonly lines: readonly (readonly [from: number, to: number])[];
}

export const ORION: Constellation = {
  stars: [
    [-0.46, -0.5, 1],
    [0.38, -0.46, 0.75],
    [0.14, -0.02, 0.8],
    [0, 0.05, 0.85],
    [-0.14, 0.12, 0.8],
    [0.46, 0.68, 1],
    [-0.36, 0.76, 0.7],
    [-0.03, -0.8, 0.45],
    [-0.66, -0.84, 0.35],
    [-0.58, -1.16, 0.3],
    [-0.82, -1.12, 0.3],
    [0.82, -0.72, 0.3],
    [0.92, -0.42, 0.4],
    [0.84, -0.1, 0.3],
    [-0.04, 0.33, 0.4],
    [-0.02, 0.46, 0.55],
  ],
  lines: [
    [7, 0],
    [7, 1],
    [0, 1],
    [0, 4],
    [1, 2],
    [2, 3],
    [3, 4],
    [4, 6],
    [2, 5],
    [6, 5],
    [0, 8],
    [8, 9],
    [8, 10],
    [1, 12],
    [11, 12],
    [12, 13],
    [14, 15],
  ],
};

export const BIG_DIPPER: Constellation = {
  stars: [
    [0.86, -0.42, 1],
    [0.82, 0.1, 0.85],
    [0.34, 0.2, 0.8],
    [0.24, -0.2, 0.6],
    [-0.18, -0.28, 0.95],
    [-0.52, -0.42, 0.85],
    [-0.98, -0.16, 0.95],
    [-0.49, -0.5, 0.35],
    [1.22, -0.62, 0.35],
    [1.02, -0.92, 0.3],
    [1.12, 0.66, 0.3],
    [1.2, 0.78, 0.3],
    [0.5, 0.74, 0.35],
    [0.58, 0.88, 0.3],
    [-0.1, 0.98, 0.35],
    [-0.02, 1.12, 0.3],
  ],
  lines: [
    [0, 1],
    [1, 2],
    [2, 3],
    [3, 0],
    [3, 4],
    [4, 5],
    [5, 6],
  ],
};

/** How the vertices are drawn as stars, with one number for each. */
export interface SkyDots {
  readonly scale: readonly number[];
  readonly fade: readonly number[];
  /** How white it shines. */
  readonly white: readonly number[];
}

export function starPoint({ stars }: Constellation, index: number): SkyPt {
  const [x, y] = stars[index] ?? [0, 0];
  return { x, y };
}

/** The figure's vertices on their way to the stars: `k` is 0 for its own form and 1 for the constellation's. */
export function placeConstellationVertices(
  constellation: Constellation,
  own: readonly SkyPt[],
  k: number,
): { readonly points: readonly SkyPt[]; readonly dots: SkyDots } {
  const arrived = Array.from({ length: VERTEX_COUNT }, (_, index) =>
    smooth(clamp01(k * 1.6 - (index / VERTEX_COUNT) * 0.6)),
  );
  const light = (index: number) => constellation.stars[index]?.[2] ?? 0;
  return {
    points: own.map((from, index) => {
      const to = starPoint(constellation, index);
      const t = arrived[index] ?? 0;
      return { x: lerp(from.x, to.x, t), y: lerp(from.y, to.y, t) };
    }),
    dots: {
      scale: arrived.map((t, index) => lerp(1, 0.5 + 0.95 * light(index), t)),
      fade: arrived.map((t, index) => lerp(1, 0.55 + 0.45 * light(index), t)),
      white: arrived.map((t, index) => t * (0.4 + 0.55 * light(index))),
    },
  };
}
