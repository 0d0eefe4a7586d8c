/** A place around the middle of the graph. */
export interface Point {
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

/** What ties two concepts, by their ids. */
export interface Tie {
  readonly from: string;
  readonly to: string;
}

/** No concept lies further from the middle. */
export const LAYOUT_RADIUS = 100;

const ROUNDS_MAX = 120;
/** So many pairs of concepts are compared at most, which takes some tens of milliseconds. */
const PAIRS_MAX = 8_000_000;
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5));
/** The share of the way to its rest that a place goes in one round. */
const STEP = 0.3;

/** Places concepts so that those with ties lie together. The same concepts and ties always lie the same. */
export function layoutGraph(ids: readonly string[], ties: readonly Tie[]): ReadonlyMap<string, Point> {
  // An order of its own: another one of the same rows adds up to another picture.
  const order = [...new Set(ids)].sort();
  const count = order.length;
  const places = order.map((_, place) => onSphere(place, count));
  const indexOf = new Map(order.map((id, index) => [id, index]));
  const springs = [...new Set(ties.map(({ from, to }) => `${indexOf.get(from)} ${indexOf.get(to)}`))]
    .sort()
    .map((pair) => pair.split(' ').map(Number))
    .flatMap(([from = Number.NaN, to = Number.NaN]) =>
      Number.isNaN(from + to) || from === to ? [] : [{ from, to }],
    );
  const rounds = Math.min(ROUNDS_MAX, Math.floor((2 * PAIRS_MAX) / (count * count)));
  for (let round = 0; round < rounds; round += 1) {
    relax(places, springs, (LAYOUT_RADIUS / 8) * (1 - round / rounds));
  }
  const fitted = fit(places);
  return new Map(order.map((id, index) => [id, fitted[index] ?? { x: 0, y: 0, z: 0 }]));
}

type Place = [x: number, y: number, z: number];

/** Evenly spread places to begin from. */
function onSphere(place: number, count: number): Place {
  const y = 1 - (2 * place + 1) / count;
  const around = Math.sqrt(1 - y * y);
  const angle = place * GOLDEN_ANGLE;
  return [
    LAYOUT_RADIUS * around * Math.cos(angle),
    LAYOUT_RADIUS * y,
    LAYOUT_RADIUS * around * Math.sin(angle),
  ];
}

/** All places push each other off and ties pull, each place by at most `reach`. */
function relax(
  places: Place[],
  springs: readonly { readonly from: number; readonly to: number }[],
  reach: number,
): void {
  const rest = LAYOUT_RADIUS / Math.cbrt(places.length);
  // As strong as all others push off from the edge, so that what has no ties stays there.
  const gravity = Math.cbrt(places.length);
  const pulls = places.map(([x, y, z]): Place => [-x * gravity, -y * gravity, -z * gravity]);
  const push = (one: number, other: number, strengthAt: (distance: number) => number) => {
    const [from, to, away, back] = [places[one], places[other], pulls[one], pulls[other]];
    if (!from || !to || !away || !back) return;
    const [x, y, z] = [from[0] - to[0], from[1] - to[1], from[2] - to[2]];
    const strength = strengthAt(Math.max(Math.hypot(x, y, z), 0.01));
    away[0] += x * strength;
    away[1] += y * strength;
    away[2] += z * strength;
    back[0] -= x * strength;
    back[1] -= y * strength;
    back[2] -= z * strength;
  };
  for (let one = 0; one < places.length; one += 1) {
    for (let other = one + 1; other < places.length; other += 1) {
      push(one, other, (distance) => (rest * rest) / (distance * distance));
    }
  }
  for (const { from, to } of springs) push(from, to, (distance) => -distance / rest / 2);
  for (const [index, place] of places.entries()) {
    const [x, y, z] = pulls[index] ?? [0, 0, 0];
    const share = Math.min(STEP / gravity, reach / Math.max(Math.hypot(x, y, z), 0.01));
    place[0] += x * share;
    place[1] += y * share;
    place[2] += z * share;
  }
}

/** Moves the middle to the middle, and the outermost place to the edge. */
function fit(places: readonly Place[]): readonly Point[] {
  const mean = (axis: 0 | 1 | 2) => places.reduce((sum, place) => sum + place[axis], 0) / places.length;
  const middle: Place = [mean(0), mean(1), mean(2)];
  const moved = places.map(
    (place): Place => [place[0] - middle[0], place[1] - middle[1], place[2] - middle[2]],
  );
  const furthest = moved.reduce((most, place) => Math.max(most, Math.hypot(...place)), 0);
  const scale = furthest === 0 ? 0 : LAYOUT_RADIUS / furthest;
  return moved.map(([x, y, z]) => ({ x: x * scale, y: y * scale, z: z * scale }));
}
