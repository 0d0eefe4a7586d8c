import { type Clip, FIDGET_DURATION_MS, type Fidget } from '../clips.ts';
import { clamp01 } from '../curves.ts';
import type { MachineSnapshot } from '../machineSnapshot.ts';
import type { CrewmateFrame, OrbitFrame, StagePoint } from '../orbitFrame.ts';
import { CrewRush } from './crewRush.ts';
import {
  CrewMeteors,
  crewMeteors,
  lightCrewmate,
  type MeteorVariant,
  meteorCrewLights,
  STORM_RANK,
} from './meteors.ts';
import { releaseAfter } from './release.ts';
import { flungCrew } from './supernova.ts';
import { trailOf, warpSpeed } from './warp.ts';

/** The pieces that reach beyond the figure. */
export const SKY_FIDGETS = [
  'orion',
  'dipper',
  'shower',
  'fireball',
  'storm',
  'warp',
  'cruise',
  'blackhole',
  'supernova',
] as const satisfies readonly Fidget[];
export type SkyFidget = (typeof SKY_FIDGETS)[number];

/** A piece of the sky at one moment. */
export interface SkyMoment {
  readonly fidget: SkyFidget;
  /** Milliseconds since it began. */
  readonly et: number;
  /** 1 while it plays, fading to 0 where it is cut short. */
  readonly release: number;
}

const METEORS: Partial<Readonly<Record<Clip, MeteorVariant>>> = {
  shower: 'shower',
  fireball: 'fireball',
  storm: 'storm',
};
/** The trail of a crewmate that rides along, at full speed. */
const TRAIL_PX = 130;

/** What the steerwright's pieces do to the sky and the crew. The character writes it for each frame, the crew's painters read it. */
export class StageSky {
  readonly meteors: CrewMeteors;
  readonly rush = new CrewRush();
  #playing: { readonly fidget: SkyFidget; readonly at: number } | undefined;
  #stoppedAt: number | undefined;

  constructor(meteors: CrewMeteors = new CrewMeteors()) {
    this.meteors = meteors;
  }

  /** Takes what the steerwright does now. */
  follow({ clip, clipMs }: Pick<MachineSnapshot, 'clip' | 'clipMs'>, now: number): void {
    const fidget = SKY_FIDGETS.find((one) => one === clip);
    if (!fidget) {
      this.#stoppedAt ??= now;
      this.meteors.stop(now);
      return;
    }
    const at = now - clipMs;
    if (this.#playing?.fidget !== fidget || this.#stoppedAt !== undefined) {
      this.#playing = { fidget, at };
      this.#stoppedAt = undefined;
      const variant = METEORS[fidget];
      if (variant) this.meteors.play(variant, at, STORM_RANK);
    }
    if (fidget === 'blackhole') this.rush.playing(at, FIDGET_DURATION_MS.blackhole, now);
  }

  /** What the sky shows now; nothing, once it is over or has let go. */
  moment(now: number): SkyMoment | undefined {
    if (!this.#playing) return undefined;
    const { fidget, at } = this.#playing;
    const release = this.#stoppedAt === undefined ? 1 : releaseAfter(now - this.#stoppedAt);
    const et = now - at;
    return release > 0 && et < FIDGET_DURATION_MS[fidget] ? { fidget, et, release } : undefined;
  }

  /** The crew of the home as the sky leaves it: lit by what passes, drawn along, or thrown out. A still is left as it is. */
  touchCrew(frame: OrbitFrame, now: number): OrbitFrame {
    const moment = this.moment(now);
    if (!moment) return frame;
    const { fidget, et, release } = moment;
    if (fidget === 'supernova') return flungCrew(frame, et, release);
    // Whoever stands elsewhere than with the home's crew stays dark, and a star where it is.
    const atHome = frame.crew.filter(({ group }) => group === undefined);
    if (fidget === 'warp' || fidget === 'cruise') {
      const speed = warpSpeed(clamp01(et / FIDGET_DURATION_MS[fidget])) * release;
      for (const crewmate of atHome) if (!crewmate.star) trail(crewmate, fidget, speed);
      return frame;
    }
    const meteors = this.meteors.frame(now);
    if (!meteors) return frame;
    const lights = meteorCrewLights(meteors);
    for (const crewmate of atHome) lightCrewmate(crewmate, meteors, lights);
    return frame;
  }

  /** Where the figure's points were drawn, in scene pixels from its middle: a storm sets out from there. */
  noteHome(home: readonly StagePoint[]): void {
    this.meteors.noteHome(home);
  }
}

/** The sky of the home stage. */
export const homeSky = new StageSky(crewMeteors);

/** Ahead, all that passes streams out of the middle; aside, to the left. */
function trail(crewmate: CrewmateFrame, fidget: 'warp' | 'cruise', speed: number): void {
  const far = Math.hypot(crewmate.x, crewmate.y) || 1;
  const [dx, dy] = fidget === 'warp' ? [crewmate.x / far, crewmate.y / far] : [-1, 0];
  const points = trailOf(crewmate, dx, dy, TRAIL_PX * speed);
  if (points.length) crewmate.streak = points;
}
