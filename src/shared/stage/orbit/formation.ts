import type { Point3 } from '../tesseract.ts';

/** How a crew is laid out round a middle: on how many orbits, how large, and how each lies in space. */
export interface Formation {
  /** How many sit on each orbit, the first orbit first; empty without anybody. */
  divide(count: number): readonly number[];
  /** Where an orbit of such counts settles, in scene pixels. */
  radius(orbit: number, counts: readonly number[]): number;
  /** Where the first seat of an orbit stands at stage time 0. */
  phase(orbit: number): number;
  /** In radians a second. */
  rate(orbit: number): number;
  project(orbit: number, angle: number, radius: number): Point3;
  /** The unit vectors in which a companion's circle stands round somebody at that angle. */
  axes(orbit: number, angle: number): { readonly radial: Point3; readonly normal: Point3 };
  /** How large a glyph is, in scene pixels. */
  glyph(count: number): number;
  /** How much farther out an idle crewmate sits, as a share of the radius. */
  readonly idleOffset: number;
  /** Whether frames tell the orbit and the depth of who is on it. */
  readonly hasPlanes: boolean;
}
