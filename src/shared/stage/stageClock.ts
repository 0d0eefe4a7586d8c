export const STAGE_CLOCK = {
  /** The pace while the pointer is among the crew, so that a crewmate can be caught. */
  nearRate: 0.45,
  /** The pace while it rests on somebody, who stays under it. */
  restedRate: 0.08,
  /** How fast the stage slows down, and picks up its pace again: the time in which the difference falls to a third. */
  easeMs: 220,
  /** A frame moves the stage by no more than this, however long the last one is past. */
  longestStepMs: 50,
} as const;

/** Where the pointer is: on somebody, among the crew, or elsewhere. */
export type StagePointer = 'on' | 'near' | 'away';

/** The pace that the stage eases toward. */
export function stageRateTarget(pointer: StagePointer): number {
  return { on: STAGE_CLOCK.restedRate, near: STAGE_CLOCK.nearRate, away: 1 }[pointer];
}

/**
 * Stage time, in milliseconds, by which all that moves on the stage goes. Several canvases may advance it in one frame:
 * a real time that it has already read moves nothing.
 */
export class StageClock {
  pointer: StagePointer = 'away';
  #now: number;
  #rate = 1;
  #real: number | undefined;

  constructor(now = 0) {
    this.#now = now;
  }

  get now(): number {
    return this.#now;
  }

  /** The pace now, of which 1 is that of the real time. */
  get rate(): number {
    return this.#rate;
  }

  /** Takes the real time of a frame in milliseconds, and answers the stage's. */
  advance(real: number): number {
    const passed = Math.min(Math.max(0, real - (this.#real ?? real)), STAGE_CLOCK.longestStepMs);
    this.#real = real;
    const target = stageRateTarget(this.pointer);
    this.#rate = target + (this.#rate - target) * Math.exp(-passed / STAGE_CLOCK.easeMs);
    this.#now += passed * this.#rate;
    return this.#now;
  }
}
