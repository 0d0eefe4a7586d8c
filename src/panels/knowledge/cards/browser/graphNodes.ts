import type { DrawnPoint } from './camera.ts';
import type { Point } from './layoutGraph.ts';

/** A concept where it is drawn, and how large. */
export interface DrawnNode extends DrawnPoint {
  readonly id: string;
  readonly title: string;
  readonly radius: number;
}

const RADIUS = 4;
/** What many others are tied to is drawn larger. */
const GROWTH_MAX = 4;
/** With more concepts than this, each is drawn smaller. */
export const CROWD = 150;
const SHRUNK_MIN = 0.35;

/** The concepts as the camera sees them, always in the same order: to sort them by depth would move most of the page at each turn. */
export function drawnNodes(
  concepts: readonly { readonly id: string; readonly title: string }[],
  ties: readonly { readonly from: { readonly id: string }; readonly to: { readonly id: string } }[],
  points: ReadonlyMap<string, Point>,
  project: (point: Point) => DrawnPoint,
): readonly DrawnNode[] {
  const counts = new Map<string, number>();
  for (const { from, to } of ties) {
    for (const { id } of [from, to]) counts.set(id, (counts.get(id) ?? 0) + 1);
  }
  const share = Math.max(SHRUNK_MIN, Math.min(1, Math.sqrt(CROWD / concepts.length)));
  return concepts.flatMap(({ id, title }) => {
    const point = points.get(id);
    const radius = share * (RADIUS + Math.min(GROWTH_MAX, Math.sqrt(counts.get(id) ?? 0)));
    return point ? { id, title, radius, ...project(point) } : [];
  });
}

const WAYS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** The concept that an arrow leads to from the lit one: the nearest on that side. Without a lit one, that in the middle. */
export function nodeTowards(
  nodes: readonly DrawnNode[],
  lit: string | undefined,
  key: string,
  { width, height }: { readonly width: number; readonly height: number },
): string | undefined {
  const way = WAYS[key];
  if (!way) return undefined;
  const start = nodes.find(({ id }) => id === lit);
  const { x, y } = start ?? { x: width / 2, y: height / 2 };
  const reached = nodes.flatMap((node) => {
    const ahead = (node.x - x) * way[0] + (node.y - y) * way[1];
    const aside = Math.abs((node.x - x) * way[1]) + Math.abs((node.y - y) * way[0]);
    if (!start) return { id: node.id, away: Math.hypot(node.x - x, node.y - y) };
    // What lies more aside than ahead is reached by another arrow.
    return node !== start && ahead > 0 && aside <= 2 * ahead ? { id: node.id, away: ahead + 2 * aside } : [];
  });
  return reached.toSorted((one, other) => one.away - other.away)[0]?.id ?? start?.id;
}
