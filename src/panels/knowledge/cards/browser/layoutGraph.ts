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
  const bodies = order.map((_, place) => bodyOnSphere(place, order.length));
  const bodyOf = new Map(order.map((id, place) => [id, bodies[place]]));
  const springs = [...new Map(ties.map((tie) => [`${tie.from} ${tie.to}`, tie]))]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .flatMap(([, { from, to }]) => {
      const [one, other] = [bodyOf.get(from), bodyOf.get(to)];
      return one && other && one !== other ? { one, other } : [];
    });
  const rounds = Math.min(ROUNDS_MAX, Math.floor((2 * PAIRS_MAX) / order.length ** 2));
  for (let round = 0; round < rounds; round += 1) {
    relax(bodies, springs, (LAYOUT_RADIUS / 8) * (1 - round / rounds));
  }
  fit(bodies);
  return new Map(order.map((id, place) => [id, pointOf(bodies[place])]));
}

/** A place on its way, and what pulls at it. */
interface Body {
  x: number;
  y: number;
  z: number;
  pullX: number;
  pullY: number;
  pullZ: number;
}

interface Spring {
  readonly one: Body;
  readonly other: Body;
}

/** Evenly spread places to begin from. */
function bodyOnSphere(place: number, count: number): Body {
  const y = 1 - (2 * place + 1) / count;
  const around = LAYOUT_RADIUS * Math.sqrt(1 - y * y);
  const angle = place * GOLDEN_ANGLE;
  const [x, z] = [around * Math.cos(angle), around * Math.sin(angle)];
  return { x, y: LAYOUT_RADIUS * y, z, pullX: 0, pullY: 0, pullZ: 0 };
}

/** All places push each other off and ties pull, each place by at most `reach`. */
function relax(bodies: readonly Body[], springs: readonly Spring[], reach: number): void {
  // As strong as all others push off from the edge, so that what has no ties stays there.
  const gravity = Math.cbrt(bodies.length);
  const rest = LAYOUT_RADIUS / gravity;
  for (const body of bodies) {
    body.pullX = -body.x * gravity;
    body.pullY = -body.y * gravity;
    body.pullZ = -body.z * gravity;
  }
  for (const [place, one] of bodies.entries()) {
    for (let next = place + 1; next < bodies.length; next += 1) {
      const other = bodies[next];
      if (other) push(one, other, (rest * rest) / Math.max(squaredDistance(one, other), 0.0001));
    }
  }
  for (const { one, other } of springs) {
    push(one, other, -Math.sqrt(squaredDistance(one, other)) / rest / 2);
  }
  for (const body of bodies) {
    const { pullX, pullY, pullZ } = body;
    const pull = Math.max(Math.sqrt(pullX * pullX + pullY * pullY + pullZ * pullZ), 0.0001);
    const share = Math.min(STEP / gravity, reach / pull);
    body.x += pullX * share;
    body.y += pullY * share;
    body.z += pullZ * share;
  }
}

function squaredDistance(one: Body, other: Body): number {
  const x = one.x - other.x;
  const y = one.y - other.y;
  const z = one.z - other.z;
  return x * x + y * y + z * z;
}

/** Pushes two places off each other, or draws them together where the strength is below none. */
function push(one: Body, other: Body, strength: number): void {
  const x = (one.x - other.x) * strength;
  const y = (one.y - other.y) * strength;
  const z = (one.z - other.z) * strength;
  one.pullX += x;
  one.pullY += y;
  one.pullZ += z;
  other.pullX -= x;
  other.pullY -= y;
  other.pullZ -= z;
}

/** Moves the middle to the middle, and the outermost place to the edge. */
function fit(bodies: readonly Body[]): void {
  const middleOf = (axis: 'x' | 'y' | 'z') =>
    bodies.reduce((sum, body) => sum + body[axis], 0) / bodies.length;
  const middle = { x: middleOf('x'), y: middleOf('y'), z: middleOf('z') };
  const distance = ({ x, y, z }: Point) => Math.hypot(x - middle.x, y - middle.y, z - middle.z);
  const furthest = bodies.reduce((most, body) => Math.max(most, distance(body)), 0);
  const scale = furthest === 0 ? 0 : LAYOUT_RADIUS / furthest;
  for (const body of bodies) {
    body.x = (body.x - middle.x) * scale;
    body.y = (body.y - middle.y) * scale;
    body.z = (body.z - middle.z) * scale;
  }
}

function pointOf({ x, y, z }: Point = { x: 0, y: 0, z: 0 }): Point {
  return { x, y, z };
}
