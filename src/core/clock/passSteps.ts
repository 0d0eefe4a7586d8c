/** How one step of a pass went. */
export interface StepTiming {
  readonly name: string;
  /** From the pass's start. */
  readonly startMs: number;
  /** How long it held the thread. */
  readonly syncMs: number;
  readonly cpuMs: number;
  /** What it set off took until then, from its own start. */
  readonly settledMs?: number;
  /** What it set off still went on when the next pass began. */
  readonly unsettled?: true;
}

export interface PassTiming {
  /** In milliseconds since the epoch. */
  readonly startedAt: number;
  /** In the order they ran. */
  readonly steps: readonly StepTiming[];
}

/** Which step holds the thread right now, and which set off something that still goes on. */
export interface StepMark {
  readonly running: string | null;
  readonly unsettled: readonly string[];
}

export interface PassListener {
  mark(mark: StepMark): void;
  pass(timing: PassTiming): void;
}

export interface PassClocks {
  /** Steady milliseconds. */
  readonly now: () => number;
  /** Milliseconds since the epoch. */
  readonly wall: () => number;
  /** What this thread has used of the processor. */
  readonly cpuMicros: () => number;
}

interface OpenStep {
  timing: StepTiming;
  isSettled: boolean;
}

interface OpenPass {
  readonly startedAt: number;
  readonly start: number;
  readonly steps: OpenStep[];
}

const THIS_THREAD: PassClocks = {
  now: () => performance.now(),
  wall: Date.now,
  cpuMicros: () => {
    const { user, system } = process.threadCpuUsage();
    return user + system;
  },
};

/**
 * Runs the named parts of larger work, so that whoever listens can tell which of them held the thread and for how long.
 * While nobody listens a step is called and nothing else happens.
 */
export class PassSteps {
  readonly #clocks: PassClocks;
  #listener: PassListener | undefined;
  #pass: OpenPass | undefined;
  readonly #unsettled = new Set<OpenStep>();
  #running: string | null = null;

  constructor(clocks: PassClocks = THIS_THREAD) {
    this.#clocks = clocks;
  }

  /** There is one listener at a time; the answer takes it away. */
  listen(listener: PassListener): () => void {
    this.#listener = listener;
    return () => {
      if (this.#listener !== listener) return;
      this.#listener = undefined;
      this.#pass = undefined;
      this.#unsettled.clear();
    };
  }

  /** A new pass begins; the last one is told with what of it still goes on. */
  passStarted(): void {
    if (this.#listener === undefined) return;
    const ended = this.#pass;
    this.#pass = { startedAt: this.#clocks.wall(), start: this.#clocks.now(), steps: [] };
    if (ended === undefined) return;
    const steps = ended.steps.map(
      ({ timing, isSettled }): StepTiming => (isSettled ? timing : { ...timing, unsettled: true }),
    );
    this.#listener.pass({ startedAt: ended.startedAt, steps });
  }

  /** Runs one step, gives back what it returned and throws what it threw. */
  run<Result>(name: string, step: () => Result): Result {
    const listener = this.#listener;
    if (listener === undefined) return step();
    const { now, cpuMicros } = this.#clocks;
    const outer = this.#running;
    this.#mark(name);
    const start = now();
    const cpu = cpuMicros();
    const open: OpenStep = { timing: { name, startMs: 0, syncMs: 0, cpuMs: 0 }, isSettled: true };
    try {
      const result = step();
      if (result instanceof Promise) this.#follow(open, result, start);
      return result;
    } finally {
      open.timing = {
        name,
        startMs: this.#pass ? start - this.#pass.start : 0,
        syncMs: now() - start,
        cpuMs: (cpuMicros() - cpu) / 1_000,
      };
      this.#pass?.steps.push(open);
      this.#mark(outer);
    }
  }

  #follow(open: OpenStep, work: Promise<unknown>, start: number): void {
    open.isSettled = false;
    this.#unsettled.add(open);
    const settle = () => {
      if (!this.#unsettled.delete(open)) return;
      open.isSettled = true;
      open.timing = { ...open.timing, settledMs: this.#clocks.now() - start };
      this.#mark(this.#running);
    };
    // Its failure belongs to whoever got the promise.
    work.then(settle, settle);
  }

  #mark(running: string | null): void {
    this.#running = running;
    this.#listener?.mark({ running, unsettled: [...this.#unsettled].map(({ timing }) => timing.name) });
  }
}
