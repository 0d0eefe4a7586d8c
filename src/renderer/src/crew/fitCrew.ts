import { lerp } from '../../../shared/stage/curves.ts';
import { CROWDED_PLANES } from '../../../shared/stage/orbit/planes.ts';
import type { OrbitFrame } from '../../../shared/stage/orbitFrame.ts';

/** The room round the steerwright's middle, in the page's pixels. */
export interface CrewRoom {
  readonly across: number;
  readonly up: number;
  readonly down: number;
}

/** The steerwright's place on the stage, in scene pixels. */
export const FIGURE_PX = 208;
/** Beyond an orbit's line stand half a glyph and a name. */
const [BESIDE_PX, ABOVE_PX] = [42, 32];
const LEAST = 0.35;
const [OUTER] = CROWDED_PLANES;
/** How high an orbit is drawn, as a share of its width. */
export const FLATNESS = Math.hypot(OUTER.across.y, OUTER.down.y);

/** How far a crew reaches from the steerwright's middle, in scene pixels. */
export function reachOf({ crew, orbits, clustered = [] }: OrbitFrame): CrewRoom {
  const home = Math.max(0, ...orbits.map(({ radius }) => radius));
  const places = [{ x: 0, y: 0, radius: home }, ...clustered];
  const high = Math.max(...places.map(({ y, radius }) => Math.abs(y) + radius * FLATNESS));
  // Whoever is on the way up to the stars makes room for itself bit by bit.
  const up = Math.max(high, ...crew.map(({ y, star = 0 }) => lerp(high, -y, star)));
  const across = Math.max(
    ...places.map(({ x, radius }) => Math.abs(x) + radius),
    ...crew.map(({ x, star = 0 }) => Math.abs(x) * star),
  );
  return { across: BESIDE_PX + across, up: ABOVE_PX + up, down: ABOVE_PX + high };
}

/** The most of the page's pixels for each of the scene's with which a crew finds room. */
export function fitCrew(frame: OrbitFrame, { across, up, down }: CrewRoom): number {
  const reach = reachOf(frame);
  const fits = Math.min(across / reach.across, up / reach.up, down / reach.down);
  return Math.max(LEAST, Math.min(1, fits));
}
