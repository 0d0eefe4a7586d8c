import { parkMiller } from '../parkMiller.ts';

/** A star by three numbers, whose sense its field tells. */
export type FieldStar = readonly [number, number, number];

export interface StarField {
  /** Seen when travelling ahead: its place in the unit disc, and how far along the way it stands. */
  readonly head: readonly FieldStar[];
  /** Seen when travelling aside: its place from -1 to 1 both ways, and how near it is. */
  readonly side: readonly FieldStar[];
  /** Close to the middle: how far along the way it stands, its angle, and its light. */
  readonly inner: readonly FieldStar[];
}

const SEED = 5;
const STARS = 320;
const INNER_STARS = 80;

/** The same stars on every computer, and on the phone: the draws come in this order. */
export const WARP_STARS: StarField = makeStars();

function makeStars(): StarField {
  const draw = parkMiller(SEED);
  const head: FieldStar[] = [];
  const side: FieldStar[] = [];
  for (let index = 0; index < STARS; index++) {
    const angle = draw() * 2 * Math.PI;
    const radius = Math.sqrt(0.004 + draw() * 0.996);
    head.push([Math.cos(angle) * radius, Math.sin(angle) * radius, draw()]);
    side.push([draw() * 2 - 1, draw() * 2 - 1, 0.25 + 0.75 * draw()]);
  }
  const inner = Array.from(
    { length: INNER_STARS },
    (): FieldStar => [draw(), draw() * 2 * Math.PI, 0.4 + 0.6 * draw()],
  );
  return { head, side, inner };
}
