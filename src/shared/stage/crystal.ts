import { arch, clamp01, lerp, smooth } from './curves.ts';
import { type Point3, VERTEX_COUNT } from './tesseract.ts';

/** Which of the figure's vertices goes where when it folds into the crystal by which it listens. */
export interface CrLayout {
  readonly equator: readonly number[];
  readonly inner: readonly number[];
  readonly apexes: readonly number[];
  /** They vanish into the middle. */
  readonly sinks: readonly number[];
}

export const CRYSTAL: CrLayout = {
  equator: [0, 1, 5, 4, 12, 8],
  inner: [9, 11, 10, 14, 15, 13],
  apexes: [2, 3],
  sinks: [7, 6],
};

/** How long the light takes that answers the captain's last word. */
export const CRYSTAL_ANSWER_MS = 900;

const HEIGHT = 1.08;
const EQUATOR = { radius: 0.8, y: 0.26 } as const;
const INNER = { radius: 0.62, y: -0.46 } as const;

/** How the crystal stands, this many seconds after it began to listen. */
export function crystalPose(seconds: number): { readonly spin: number; readonly tip: number } {
  return { spin: seconds * 0.42, tip: 0.2 + 0.05 * Math.sin(seconds * 0.6) };
}

/** The edges of the crystal; the figure's own wires fade as they appear. */
export function crystalEdges({ equator, inner, apexes }: CrLayout): readonly (readonly [number, number])[] {
  const [top = 0, bottom = 0] = apexes;
  return equator.flatMap((vertex, index) => {
    const next = (index + 1) % equator.length;
    const above = inner[index] ?? top;
    return [
      [vertex, equator[next] ?? vertex],
      [vertex, bottom],
      [above, inner[next] ?? above],
      [above, top],
      [vertex, above],
      [equator[next] ?? vertex, above],
    ] as const;
  });
}

/** The faces of the crystal, each as its corners in order. */
export function crystalFacets({ equator, inner, apexes }: CrLayout): readonly (readonly number[])[] {
  const [top = 0, bottom = 0] = apexes;
  return equator.flatMap((vertex, index) => {
    const next = equator[(index + 1) % equator.length] ?? vertex;
    const above = inner[index] ?? top;
    const nextAbove = inner[(index + 1) % inner.length] ?? above;
    return [
      [top, above, nextAbove],
      [vertex, next, above],
      [above, next, nextAbove],
      [vertex, bottom, next],
    ];
  });
}

/** Where each vertex stands in the crystal, as a point in space. */
export function projectCrystal({ equator, inner, apexes }: CrLayout, seconds: number): readonly Point3[] {
  const { spin, tip } = crystalPose(seconds);
  const points: Point3[] = Array.from({ length: VERTEX_COUNT }, () => ({ x: 0, y: 0, z: 0 }));
  const place = (vertex: number | undefined, radius: number, angle: number, y: number) => {
    if (vertex === undefined) return;
    const [x, z] = [radius * Math.cos(angle), radius * Math.sin(angle)];
    points[vertex] = {
      x,
      y: y * Math.cos(tip) - z * Math.sin(tip),
      z: y * Math.sin(tip) + z * Math.cos(tip),
    };
  };
  const part = Math.PI / 3;
  for (const [index, vertex] of equator.entries())
    place(vertex, EQUATOR.radius, spin + index * part, EQUATOR.y);
  for (const [index, vertex] of inner.entries())
    place(vertex, INNER.radius, spin + (index + 0.5) * part, INNER.y);
  place(apexes[0], 0, 0, -HEIGHT * 0.86);
  place(apexes[1], 0, 0, HEIGHT);
  return points;
}

/** The figure on its way into the crystal: `k` is 0 for its own form and 1 for the crystal's. */
export function placeCrystalVertices(
  own: readonly Point3[],
  crystal: readonly Point3[],
  k: number,
): readonly Point3[] {
  // One after the other, so that it folds instead of melting.
  return own.map((from, index) =>
    around(from, crystal[index] ?? from, smooth(clamp01(k * 1.25 - (index % 6) * 0.05))),
  );
}

const LARGEST_TURN = 2;

/** From one point to another around the middle: straight ways would all cross there, and the figure would collapse. */
function around(from: Point3, to: Point3, t: number): Point3 {
  const [near, far] = [length(from), length(to)];
  const aside = Math.sin(Math.PI * t) * 0.7;
  const [f, g] = [(1 - t) / Math.max(near, 0.01), t / Math.max(far, 0.01)];
  const x = from.x * f + to.x * g - from.y * aside;
  const y = from.y * f + to.y * g + from.x * aside;
  const z = from.z * f + to.z * g;
  // Two opposite points still have to pass the middle: there they keep a pace that the eye can follow.
  const scale = lerp(near, far, t) * Math.min(1 / Math.max(Math.hypot(x, y, z), 0.01), LARGEST_TURN);
  return { x: x * scale, y: y * scale, z: z * scale };
}

function length({ x, y, z }: Point3): number {
  return Math.hypot(x, y, z);
}

/** Where the band of light stands that climbs the crystal while it listens: -1 at its top, 1 at its foot. */
export function climbingBand(seconds: number): number {
  return 1.3 - ((seconds * 0.62) % 1) * 2.6;
}

/** How much light a band gives a point at height `y`. */
export function bandLight(y: number, band: number): number {
  return Math.exp(-(((y - band) / 0.24) ** 2));
}

/** The warmth that gathers in the crystal the longer it is spoken to. */
export function bankedHeat(seconds: number): number {
  return 0.55 * (1 - Math.exp(-seconds / 9));
}

/** The band with which it answers once the captain is done: it falls from the top through the whole, and is then gone. */
export function answerBand(ms: number): { readonly y: number; readonly strength: number } {
  const u = ms / CRYSTAL_ANSWER_MS;
  return { y: lerp(-1.2, 1.2, smooth(u)), strength: arch(u) };
}
