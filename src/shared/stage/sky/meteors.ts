import { arch, clamp01, easeOut, smooth } from '../curves.ts';
import type { CrewmateFrame, StagePoint } from '../orbitFrame.ts';
import { releaseAfter } from './release.ts';

export const METEORS = {
  /** How strongly they light the crew that they pass; without any, the crew stays dark. */
  crewLight: 0.9,
  /** How far a meteor's light reaches, in scene pixels. */
  reach: 120,
} as const;

/** In a storm it is the figure's own points that fly. */
export type MeteorVariant = 'shower' | 'fireball' | 'storm';

/** A meteor fidget at one moment. */
export interface MeteorFrame {
  readonly variant: MeteorVariant;
  /** Milliseconds since the fidget began. */
  readonly et: number;
  /** In which order the figure's points fly in a storm, and from where. */
  readonly rank: readonly number[];
  readonly home: readonly StagePoint[];
  /** 1 while it plays, fading to 0 as it lets go. */
  readonly release: number;
}

/** One meteor in flight, in scene pixels from the steerwright's middle. */
export interface Flight {
  readonly head: StagePoint;
  readonly tail: StagePoint;
  /** From 0 to 1. */
  readonly light: number;
  readonly size: number;
}

export interface MeteorLight extends StagePoint {
  readonly strength: number;
  readonly reach: number;
}

/** The way they all fall. */
const FALL = { x: -0.83, y: 0.56 } as const;
/** How far beyond the stage a storm's points turn round. */
const STORM_REACH = 900;
const STORM_FLIGHT_MS = 3400;
const STORM_GAP_MS = 260;

/** In which order the figure's points set out. */
export const STORM_RANK: readonly number[] = [3, 8, 1, 12, 6, 14, 0, 10, 5, 15, 2, 11, 7, 13, 4, 9];

/** Whether a point is under way in a storm: 0 at home, 1 in flight. */
export function stormShare(et: number, rank: number): number {
  const flown = et - rank * STORM_GAP_MS;
  return smooth(flown / 90) * smooth((STORM_FLIGHT_MS - flown) / 90);
}

interface Path {
  readonly at: number;
  readonly ms: number;
  /** Where the middle of its way lies. */
  readonly x: number;
  readonly y: number;
  readonly length: number;
  readonly size: number;
}

const PATHS: Readonly<Record<Exclude<MeteorVariant, 'storm'>, readonly Path[]>> = {
  shower: [
    { at: 300, ms: 1100, x: 190, y: -170, length: 620, size: 1 },
    { at: 1150, ms: 900, x: -240, y: -60, length: 520, size: 0.7 },
    { at: 1700, ms: 1250, x: 60, y: 150, length: 700, size: 1.2 },
    { at: 2500, ms: 850, x: 330, y: 40, length: 480, size: 0.6 },
    { at: 2900, ms: 1150, x: -120, y: -230, length: 640, size: 1 },
    { at: 3700, ms: 1000, x: 250, y: -260, length: 540, size: 0.8 },
    { at: 4250, ms: 1300, x: -60, y: 30, length: 760, size: 1.3 },
    { at: 5000, ms: 950, x: -330, y: 160, length: 500, size: 0.7 },
  ],
  fireball: [{ at: 700, ms: 3400, x: 40, y: -190, length: 1300, size: 2.6 }],
};

/** The meteors in flight at that moment. */
export function flightsOf({ variant, et, rank, home }: MeteorFrame): readonly Flight[] {
  return variant === 'storm'
    ? stormFlights(et, rank, home)
    : PATHS[variant].flatMap((path) => flightOn(path, et));
}

function flightOn({ at, ms, x, y, length, size }: Path, et: number): readonly Flight[] {
  const u = (et - at) / ms;
  if (!(u > 0 && u < 1)) return [];
  const place = (t: number) => ({ x: x + FALL.x * length * (t - 0.5), y: y + FALL.y * length * (t - 0.5) });
  return [{ head: place(u), tail: place(Math.max(0, u - 0.34)), light: arch(u) ** 0.7, size }];
}

/** Each point falls out of the stage, and comes home from the other side. */
function stormFlights(et: number, rank: readonly number[], home: readonly StagePoint[]): readonly Flight[] {
  return home.flatMap((from, index) => {
    const u = (et - (rank[index] ?? index) * STORM_GAP_MS) / STORM_FLIGHT_MS;
    if (!(u > 0 && u < 1)) return [];
    const place = (t: number) => {
      const far = t < 0.5 ? (clamp01(t) * 2) ** 2 : easeOut((t - 0.5) * 2) - 1;
      return { x: from.x + FALL.x * far * STORM_REACH, y: from.y + FALL.y * far * STORM_REACH };
    };
    // Nothing is seen of how it goes round.
    const tail = u < 0.5 ? Math.max(0, u - 0.06) : Math.max(0.5, u - 0.06);
    return [{ head: place(u), tail: place(tail), light: 1, size: 0.9 }];
  });
}

/** The lights that a meteor fidget casts on the crew at that moment. */
export function meteorCrewLights(frame: MeteorFrame): readonly MeteorLight[] {
  return flightsOf(frame).map(({ head, light, size }) => ({
    ...head,
    strength: light * Math.min(1, 0.6 + 0.4 * size),
    reach: METEORS.reach * Math.sqrt(size),
  }));
}

/**
 * Lights a crewmate of the home by the meteors that pass it. Whoever is brighter already stays so, and nobody is moved;
 * the crews of other computers stay dark.
 */
export function lightCrewmate(
  crewmate: Pick<CrewmateFrame, 'x' | 'y' | 'flash'>,
  { release }: Pick<MeteorFrame, 'release'>,
  lights: readonly MeteorLight[],
  crewLight: number = METEORS.crewLight,
): void {
  if (crewLight <= 0) return;
  const cast = lights.reduce((sum, { x, y, strength, reach }) => {
    const distance = Math.hypot(crewmate.x - x, crewmate.y - y);
    return sum + strength * Math.max(0, 1 - distance / reach) ** 2;
  }, 0);
  crewmate.flash = Math.max(crewmate.flash, Math.min(1, cast * crewLight * 1.5) * release);
}

/** Which meteors fly on the home stage: its character says so, the crew's painters read it. */
export class CrewMeteors {
  #playing:
    | { readonly variant: MeteorVariant; readonly at: number; readonly rank: readonly number[] }
    | undefined;
  #stoppedAt: number | undefined;
  #home: readonly StagePoint[] = [];

  /** A storm's points fly in the order of their rank. */
  play(variant: MeteorVariant, at: number, rank: readonly number[] = []): void {
    this.#playing = { variant, at, rank };
    this.#stoppedAt = undefined;
  }

  /** Where the figure's points were last drawn, in scene pixels from its middle. */
  noteHome(home: readonly StagePoint[]): void {
    this.#home = home;
  }

  stop(now: number): void {
    this.#stoppedAt ??= now;
  }

  /** Nothing, once it has stopped and let go. */
  frame(now: number): MeteorFrame | undefined {
    if (!this.#playing) return undefined;
    const release = this.#stoppedAt === undefined ? 1 : releaseAfter(now - this.#stoppedAt);
    if (release <= 0) {
      this.#playing = undefined;
      return undefined;
    }
    const { variant, at, rank } = this.#playing;
    return { variant, et: now - at, rank, home: this.#home, release };
  }
}

/** Those of the home stage. */
export const crewMeteors = new CrewMeteors();
