import type { OrbitFrame, OrbitLine, StagePoint } from '../orbitFrame.ts';
import { projectPlane } from './planes.ts';
import { DEFAULT_ORBIT } from './ring.ts';

/** How the pointer meets the crew, in screen pixels: a stage that is drawn smaller keeps these distances. */
export const CREW_HOVER = {
  /** The pointer is on a crewmate so far beyond its glyph, and never within less than `minPx` of its middle. */
  padPx: 8,
  minPx: 18,
  /** It stays on it out to so many times that. */
  release: 1.6,
  /** The stage slows down so far outside an orbit, just before the pointer lands on somebody. */
  zoneMarginPx: 28,
  /** The summary opens so long after the pointer has landed. */
  dwellMs: 130,
  /** Between the glyph and the brackets round it. */
  bracketPadPx: 4,
  /** Clear air between a crewmate and its summary. */
  leadPx: 14,
  maxWidthPx: 360,
} as const;

/** Whether a point, in screen pixels from the stage's middle, lies on an occupied orbit, inside it, or near a crewmate. */
export function inCrewZone(frame: OrbitFrame, x: number, y: number, scale = 1): boolean {
  const { zoneMarginPx } = CREW_HOVER;
  const isNear = frame.crew.some(
    (crewmate) =>
      crewmate.phase !== 'leaving' &&
      Math.hypot(x - crewmate.x * scale, y - crewmate.y * scale) <= zoneMarginPx,
  );
  if (isNear) return true;
  const crews = [{ x: 0, y: 0, orbits: frame.orbits }, ...(frame.clustered ?? [])];
  const isFlat = frame.crew.some(({ plane }) => plane === undefined);
  return crews.some((crew) =>
    crew.orbits.some((orbit) => {
      const { across, down } = isFlat ? ringAxes(orbit) : planeAxesOf(orbit);
      const point = { x: x - crew.x * scale, y: y - crew.y * scale };
      return outsideEllipse(point, across, down, scale) <= zoneMarginPx;
    }),
  );
}

/** The two half axes of an orbit as it is drawn. */
function planeAxesOf({ plane, radius }: OrbitLine) {
  return { across: projectPlane(plane, 0, radius), down: projectPlane(plane, Math.PI / 2, radius) };
}

/** A flat ring reaches out to those who are idle. */
function ringAxes({ radius }: OrbitLine) {
  const far = radius * (1 + DEFAULT_ORBIT.idleOffset);
  return { across: { x: far, y: 0 }, down: { x: 0, y: far * DEFAULT_ORBIT.tilt } };
}

/** How far a point lies outside an ellipse round the middle, of which the half axes are given; 0 inside. */
function outsideEllipse(point: StagePoint, across: StagePoint, down: StagePoint, scale: number): number {
  const long = Math.hypot(across.x, across.y) * scale;
  const short = Math.hypot(down.x, down.y) * scale;
  if (long === 0 || short === 0) return Math.hypot(point.x, point.y);
  const along = Math.abs((point.x * across.x + point.y * across.y) * scale) / long;
  const aside = Math.abs((point.x * down.x + point.y * down.y) * scale) / short;
  if ((along / long) ** 2 + (aside / short) ** 2 <= 1) return 0;
  // The nearest point of the ellipse: each step follows the circle that fits it best where the last one ended.
  let [cos, sin] = [Math.SQRT1_2, Math.SQRT1_2];
  for (let step = 0; step < 5; step++) {
    const bend = long ** 2 - short ** 2;
    const middle = { x: (bend * cos ** 3) / long, y: (-bend * sin ** 3) / short };
    const radius = Math.hypot(long * cos - middle.x, short * sin - middle.y);
    const away = Math.hypot(along - middle.x, aside - middle.y) || 1;
    const x = Math.min(1, Math.max(0, (((along - middle.x) * radius) / away + middle.x) / long));
    const y = Math.min(1, Math.max(0, (((aside - middle.y) * radius) / away + middle.y) / short));
    const length = Math.hypot(x, y) || 1;
    [cos, sin] = [x / length, y / length];
  }
  return Math.hypot(along - long * cos, aside - short * sin);
}
