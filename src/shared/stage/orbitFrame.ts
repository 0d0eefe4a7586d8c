import type { IntelligenceLevel } from '../records/workShape.ts';

/** A point in scene pixels, from the middle of the steerwright. */
export interface StagePoint {
  readonly x: number;
  readonly y: number;
}

export type CrewStatus = 'working' | 'idle';
/** A finished crewmate falls home into the core; a dropped one fades where it is. */
export type LeaveMode = 'home' | 'away';

/** Everything of the crew that is drawn at one moment. */
export interface OrbitFrame {
  /** The crewmates drawn now, in the order in which they came. */
  readonly crew: readonly CrewmateFrame[];
  /** How many hold a seat, those included that still wait to be sent out. */
  readonly count: number;
  readonly working: number;
  readonly idle: number;
  readonly packets: readonly PacketFrame[];
  readonly links: readonly LinkFrame[];
  readonly programs: readonly ProgramFrame[];
  /** The orbits on which somebody is seated. */
  readonly orbits: readonly OrbitLine[];
  /** From 0 to 1 while the formation changes between one orbit and two; else 1. */
  readonly planeBlend: number;
  /** How fast the home formation travels under the black hole's rush. */
  readonly travel: number;
  /** The crews that stand beside that of the home; only on a stage of several groups. */
  readonly clustered?: readonly ClusterFrame[];
}

/** A crew with a small formation of its own. */
export interface ClusterFrame extends StagePoint {
  /** Its computer's, or its project's. */
  readonly id: string;
  /** How far it reaches from its middle, in scene pixels. */
  readonly radius: number;
  readonly orbits: readonly OrbitLine[];
}

export interface CrewmateFrame extends StagePoint {
  /** Its task's. */
  readonly id: string;
  readonly phase: 'spawning' | 'orbiting' | 'leaving';
  /** 0 while it is a spark or folded, 1 once its solid stands whole. */
  readonly unfold: number;
  /** 1 while it is drawn as a spark, 0 once it is its solid. */
  readonly spark: number;
  readonly alpha: number;
  /** 1 at work, 0 idle. */
  readonly work: number;
  /** 1 while it waits on checks or on a job in the background. */
  readonly wait: number;
  /** How much of that wait is for a job; absent when none is. */
  readonly job?: number;
  /** Whether the checks it waits on are those of a batch. */
  readonly batch?: boolean;
  /** How far the arcs of the batch's gate have turned, in radians. */
  readonly batchTurn?: number;
  /** In scene pixels. */
  readonly size: number;
  /** Absent until its model is known. */
  readonly tier?: IntelligenceLevel;
  readonly status: CrewStatus;
  readonly leaveMode?: LeaveMode;
  /** Its orbit, 0 the outer one. */
  readonly plane?: number;
  /** 1 nearest to the viewer, 0 farthest; a little beyond both where something swings over. */
  readonly depth?: number;
  /** Light cast on it from outside, from 0 to 1. The sky's passing lights raise it in the frame itself. */
  flash: number;
  /** Its trail of light, from itself backwards. The sky lays it into the frame itself. */
  streak?: readonly StagePoint[];
  /** How far it stands as a fixed star, up to 1; absent on everybody else. */
  readonly star?: number;
  /** The group beside the home's in which it stands. */
  readonly group?: string;
  /** Only on a stage of several computers. */
  readonly computerId?: string;
}

/** A spark in flight: a report from a crewmate, or a word that steers it. */
export interface PacketFrame extends StagePoint {
  readonly direction: 'report' | 'steer';
}

/** An arrow between two crewmates: who waits for whom, or who reviews whose work. */
export interface LinkFrame {
  readonly fromId: string;
  readonly toId: string;
  readonly kind: 'wait' | 'review';
}

/** A program's mark, with the parts that run now circling it. */
export interface ProgramFrame extends StagePoint {
  readonly id: string;
  readonly nodes: readonly ProgramNode[];
  /** How much of its gem is built, from 0 to 1. */
  readonly gem: number;
  /** The light of a part's result that has just landed. */
  readonly lit: number;
}

export interface ProgramNode extends StagePoint {
  readonly id: string;
}

/** An orbit as it lies now. */
export interface OrbitLine {
  readonly plane: number;
  /** In scene pixels. */
  readonly radius: number;
}

/** What the crew's orbits ask the steerwright to play, each once and in order. */
export type OrbitCue =
  /** A crewmate is about to be sent out, or is steered: the direction leads from the core toward it, each from -1 to 1. */
  | { readonly kind: 'sendoff'; readonly dx: number; readonly dy: number }
  /** One that fell home has reached the core. */
  | { readonly kind: 'receive' };

/** The crew's orbits, as far as the steerwright and the sky read them. */
export interface StageOrbits {
  /** The frame at a stage time; settled it is the still of reduced motion. The rush of the black hole goes from 0 to 1. */
  update(now: number, settled: boolean, rush?: number): OrbitFrame;
  takeCues(): readonly OrbitCue[];
}
