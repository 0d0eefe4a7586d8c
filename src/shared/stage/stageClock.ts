export const STAGE_CLOCK = {
  /** The pace at which the stage goes on while the pointer rests on the crew, so that what it points at stays under it. */
  restedRate: 0.08,
  /** How fast the stage slows down, and picks up its pace again: the time in which the difference falls to a third. */
  easeMs: 220,
  /** A frame moves the stage by no more than this, however long the last one is past. */
  longestStepMs: 50,
} as const;

/** The pace that the stage eases toward. */
export function stageRateTarget(isRested: boolean): number {
  return isRested ? STAGE_CLOCK.restedRate : 1;
}

/**
 * Stage time, in milliseconds, by which all that moves on the stage goes. Several canvases may advance it in one frame:
 * a real time that it has already read moves nothing.
 */
export class StageClock {
  /** Whether the pointer rests on the crew. */
  isRested = false;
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
    const target = stageRateTarget(this.isRested);
    this.#rate = target + (this.#rate - target) * Math.exp(-passed / STAGE_CLOCK.easeMs);
    this.#now += passed * this.#rate;
    return this.#now;
  }
}
