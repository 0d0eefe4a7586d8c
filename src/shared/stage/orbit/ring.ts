import { clamp01, lerp } from '../curves.ts';
import type { Formation } from './formation.ts';

/** The orbit model's own measures, in scene pixels and milliseconds. */
export interface OrbitConfig {
  /** The ring's radius while it isn't crowded. */
  readonly radius: number;
  /** How flat the ring is drawn. */
  readonly tilt: number;
  readonly idleOffset: number;
  /** A crewmate's flight from the core to its seat. */
  readonly spawnMs: number;
  /** The least time between two that leave the core; longer than it takes to send one off. */
  readonly staggerMs: number;
  readonly homeMs: number;
  readonly awayMs: number;
  /** The flight of a report or of a word that steers. */
  readonly packetMs: number;
}

export const DEFAULT_ORBIT: OrbitConfig = {
  radius: 150,
  tilt: 0.42,
  idleOffset: 0.07,
  spawnMs: 1300,
  staggerMs: 440,
  homeMs: 1500,
  awayMs: 900,
  packetMs: 760,
};

const ROOMY = 5;
const CROWDED = 12;
const FULL = 40;
const GLYPH_PX = 34;
const RATE = (5 * Math.PI) / 180;

/** A ring widens from the sixth crewmate on, by a quarter at most. */
export function ringRadiusFor(count: number, { radius }: OrbitConfig = DEFAULT_ORBIT): number {
  return radius * (1 + 0.25 * clamp01((count - ROOMY) / (FULL - ROOMY)) ** 0.6);
}

/** How much smaller each glyph is the more there are. */
export function glyphScaleFor(count: number): number {
  if (count <= CROWDED) return lerp(1, 0.65, clamp01((count - ROOMY) / (CROWDED - ROOMY)));
  return lerp(0.65, 0.6, clamp01((count - CROWDED) / (FULL - CROWDED)));
}

/** All on one flat ring, as on a card's small stage. */
export function ringFormation(config: OrbitConfig): Formation {
  const { tilt, idleOffset } = config;
  const flat = (angle: number, radius: number) => ({
    x: radius * Math.cos(angle),
    y: radius * tilt * Math.sin(angle),
    z: 0,
  });
  return {
    divide: (count) => (count ? [count] : []),
    radius: (_, [count = 0]) => ringRadiusFor(count, config),
    phase: () => -Math.PI / 2,
    rate: () => RATE,
    project: (_, angle, radius) => flat(angle, radius),
    axes: (_, angle) => ({ radial: flat(angle, 1), normal: { x: 0, y: 1, z: 0 } }),
    glyph: (count) => GLYPH_PX * glyphScaleFor(count),
    idleOffset,
    hasPlanes: false,
  };
}
