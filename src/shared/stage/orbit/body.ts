import type { Point3 } from '../tesseract.ts';
import { Glide, shortWay } from './glide.ts';

/** Where somebody belongs on the stage. */
export type Anchor =
  /** On an orbit of a group, at an angle as of stage time 0. */
  | { readonly kind: 'seat'; readonly group: string; readonly orbit: number; readonly angle: number }
  /** Round somebody else, as one of several. */
  | { readonly kind: 'circle'; readonly host: Body; readonly index: number; readonly count: number }
  /** Among the fixed stars over the crew. */
  | { readonly kind: 'star'; readonly index: number }
  /** Where it was let go, from the stage's middle. */
  | { readonly kind: 'free'; readonly point: Point3 };

/** Slow enough that nobody is torn away, quick enough that a crowd has sorted itself within seconds. */
const ANGLE_PACE = 1.35;
const WAY_PACE = 1.7;

/** Something with a place among the crew: a crewmate, or a program's mark. It glides wherever its anchor moves. */
export class Body {
  anchor: Anchor | undefined;
  /** Until somebody has seen it, it can be put anywhere. */
  isSeen = false;
  readonly angle = new Glide(0, ANGLE_PACE, shortWay);
  readonly #x = new Glide(0, WAY_PACE);
  readonly #y = new Glide(0, WAY_PACE);
  readonly #z = new Glide(0, WAY_PACE);

  /** How far it still is from where its anchor has it. */
  astray(now: number): Point3 {
    return { x: this.#x.at(now), y: this.#y.at(now), z: this.#z.at(now) };
  }

  /** Starts from so far away, and glides home. */
  stray({ x, y, z }: Point3, now: number): void {
    this.#x.from(x, 0, now);
    this.#y.from(y, 0, now);
    this.#z.from(z, 0, now);
  }

  settle(): void {
    this.angle.settle();
    for (const way of [this.#x, this.#y, this.#z]) way.settle();
  }
}

export function add(a: Point3, b: Point3): Point3 {
  return { x: a.x + b.x, y: a.y + b.y, z: a.z + b.z };
}

export function scale({ x, y, z }: Point3, by: number): Point3 {
  return { x: x * by, y: y * by, z: z * by };
}
