import { Blinker } from './blinker.ts';
import { clipPose } from './clipPose.ts';
import { CRYSTAL, placeCrystalVertices, projectCrystal } from './crystal.ts';
import { clamp01 } from './curves.ts';
import { emotePose } from './emotePose.ts';
import { Gaze, type Look } from './gaze.ts';
import type { MachineSnapshot } from './machineSnapshot.ts';
import { joinPoses, POSE_PARTS, type Pose, REST } from './pose.ts';
import { sendoffFrame } from './sendoffFrame.ts';
import { Spring } from './spring.ts';
import { type StateTargets, ZW_STATES } from './steerwrightStates.ts';
import { type Point3, placeVertices, WIRES } from './tesseract.ts';

/** Light that runs along the figure's wires while it works, from vertex to vertex. */
export interface Runner {
  readonly from: number;
  readonly to: number;
  /** How far along the wire it is, from 0 to 1. */
  readonly t: number;
}

/** All that is needed to draw the figure at one moment. */
export interface FigureFrame {
  readonly snapshot: MachineSnapshot;
  readonly points: readonly Point3[];
  /** How much it is the crystal by which it listens, from 0 to 1. */
  readonly crystal: number;
  readonly pose: Pose;
  readonly targets: StateTargets;
  readonly gaze: Look;
  /** How far the lids are closed, from 0 to 1. */
  readonly lids: number;
  readonly runners: readonly Runner[];
  /** Seconds that it has lived. */
  readonly seconds: number;
  /** Seconds that it has listened, and since it stopped. */
  readonly heardS: number;
  readonly answeredMs: number;
}

/** What draws the eyes from outside, by its share. */
export interface Attention extends Look {
  readonly share: number;
}

const TARGETS = Object.keys(ZW_STATES.idle).filter(
  (name): name is keyof StateTargets => name in ZW_STATES.idle,
);
const RUNNERS = 7;
/** How fast light runs, in wires a second. */
const RUN_PACE = 1.5;

/** The body of one drawn steerwright: what its mind decides, it does with weight and spring. Lives as long as its canvas. */
export class FigureSim {
  readonly #random: () => number;
  readonly #pose: Readonly<Record<keyof Pose, Spring>>;
  readonly #targets: Readonly<Record<keyof StateTargets, Spring>>;
  readonly #crystal = new Spring(0, 0.8, 1);
  readonly #blinker: Blinker;
  readonly #gaze: Gaze;
  readonly #runners: { from: number; to: number; t: number; pace: number }[];
  #a = 0;
  #b = 0;
  #yaw = 0.55;
  #seconds = 0;
  #heardS = 0;
  #answeredMs = Number.POSITIVE_INFINITY;

  constructor(random: () => number) {
    this.#random = random;
    this.#pose = springs(POSE_PARTS, 3.4, 0.72);
    this.#targets = springs(TARGETS, 0.9, 1);
    for (const name of TARGETS) this.#targets[name].settle(ZW_STATES.idle[name]);
    this.#blinker = new Blinker(random);
    this.#gaze = new Gaze(random);
    this.#runners = Array.from({ length: RUNNERS }, (_, index) => {
      const [from, to] = WIRES[(index * 5) % WIRES.length] ?? [0, 1];
      return { from, to, t: random(), pace: RUN_PACE * (0.7 + 0.6 * random()) };
    });
  }

  /** Moves on by `step` seconds of the stage and `realStep` of the person's own time, by which eyes and lids go. */
  advance(snapshot: MachineSnapshot, step: number, realStep = step, attention?: Attention): FigureFrame {
    const isListening = snapshot.state === 'listening';
    const targets = this.#ease(this.#targets, ZW_STATES[snapshot.state], step);
    const toward = poseOf(snapshot);
    // It begins as its first clip has it: folded up.
    if (this.#seconds === 0) for (const part of POSE_PARTS) this.#pose[part].settle(toward[part]);
    const pose = this.#ease(this.#pose, toward, step);
    const crystal = clamp01(this.#crystal.step(isListening ? 1 : 0, step));
    this.#seconds += step;
    this.#a += (targets.sa * hurry(this.#a) + pose.turn) * step;
    this.#b += (targets.sb + pose.turn * 0.21) * step;
    this.#yaw += (0.11 + pose.turn * 0.08) * step;
    if (isListening) {
      if (this.#answeredMs !== 0) this.#heardS = 0;
      this.#heardS += step;
      this.#answeredMs = 0;
    } else this.#answeredMs += step * 1000;
    this.#run(step);

    const own = placeVertices(
      {
        a: linger(this.#a),
        b: 0.26 * Math.sin(this.#b),
        yaw: this.#yaw + pose.yaw,
        pitch: 0.42 + pose.pitch,
      },
      targets.flat,
    );
    const drawn = attention ?? { x: 0, y: 0, share: 0 };
    const share = clamp01(pose.look);
    const gaze = this.#gaze.update(
      realStep,
      {
        x: drawn.x * (1 - share) + pose.lookX * share,
        y: drawn.y * (1 - share) + pose.lookY * share,
      },
      Math.max(drawn.share, share),
    );
    const blink = this.#blinker.update(realStep, isListening);
    return {
      snapshot,
      points:
        crystal > 0.001 ? placeCrystalVertices(own, projectCrystal(CRYSTAL, this.#seconds), crystal) : own,
      crystal,
      pose,
      targets,
      gaze,
      lids: clamp01(Math.max(blink, targets.lidBase + pose.lids)),
      runners: this.#runners.map(({ from, to, t }) => ({ from, to, t })),
      seconds: this.#seconds,
      heardS: this.#heardS,
      answeredMs: this.#answeredMs,
    };
  }

  /** The still that stands for all motion: the state as it rests, the same at any time. */
  settle(snapshot: MachineSnapshot): FigureFrame {
    const isListening = snapshot.state === 'listening';
    const targets = ZW_STATES[snapshot.state];
    const own = placeVertices({ a: 0, b: 0, yaw: 0.55, pitch: 0.42 }, targets.flat);
    // Nothing plays on a still: no piece, and no answer.
    const { emote: _, before: __, ...still } = { ...snapshot, clip: 'drift', clipMs: 0, blend: 1 } as const;
    return {
      snapshot: still,
      points: isListening ? projectCrystal(CRYSTAL, 0) : own,
      crystal: isListening ? 1 : 0,
      pose: { ...REST, heat: snapshot.state === 'working' ? 0.42 : 0 },
      targets,
      gaze: { x: 0, y: 0 },
      lids: targets.lidBase,
      runners: [],
      seconds: 0,
      heardS: 0,
      answeredMs: Number.POSITIVE_INFINITY,
    };
  }

  #ease<Part extends string>(
    through: Readonly<Record<Part, Spring>>,
    toward: Readonly<Record<Part, number>>,
    step: number,
  ): Record<Part, number>;
  #ease(
    through: Readonly<Record<string, Spring>>,
    toward: Readonly<Record<string, number>>,
    step: number,
  ): Record<string, number> {
    return Object.fromEntries(
      Object.entries(through).map(([part, spring]) => [part, spring.step(toward[part] ?? 0, step)]),
    );
  }

  #run(step: number): void {
    for (const runner of this.#runners) {
      runner.t += runner.pace * step;
      if (runner.t < 1) continue;
      // On along another wire, never straight back.
      const back = runner.from ^ runner.to;
      const ways = [1, 2, 4, 8].filter((bit) => bit !== back);
      runner.from = runner.to;
      runner.to ^= ways[Math.floor(this.#random() * ways.length)] ?? back;
      runner.t = 0;
    }
  }
}

/**
 * Half way through itself the figure is lopsided: it hurries through there, and stays a while where it is a cube in a
 * cube. So its pace changes with its angle, and its angle again on the way to what is drawn.
 */
function hurry(angle: number): number {
  return 0.2 + 5 * Math.sin(2 * angle) ** 2;
}

function linger(angle: number): number {
  return angle - (Math.sin(4 * angle) / 4) * 0.93;
}

function poseOf({ clip, clipMs, blend, before, emote, sendoff }: MachineSnapshot): Pose {
  const sending = sendoffFrame(sendoff?.ms ?? -1);
  return joinPoses([
    [
      {
        lookX: (sendoff?.dx ?? 0) * 1.2,
        lookY: (sendoff?.dy ?? 0) * 1.2,
        look: 1,
        lean: (sendoff?.dx ?? 0) * 0.08,
      },
      sending.look,
    ],
    [{ glow: 0.5, heat: 0.3 }, sending.glow],
    [{ gather: -0.1, x: -(sendoff?.dx ?? 0) * 0.07, y: -(sendoff?.dy ?? 0) * 0.07 }, sending.exhale],
    [clipPose(clip, clipMs), blend],
    ...(before ? [[clipPose(before.clip, before.clipMs), 1 - blend] as const] : []),
    ...(emote ? [[emotePose(emote.emote, emote.ms), 1] as const] : []),
  ]);
}

function springs<Part extends string>(
  parts: readonly Part[],
  freq: number,
  zeta: number,
): Record<Part, Spring>;
function springs(parts: readonly string[], freq: number, zeta: number): Record<string, Spring> {
  return Object.fromEntries(parts.map((part) => [part, new Spring(0, freq, zeta)]));
}
