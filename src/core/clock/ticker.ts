import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { PassSteps } from './passSteps.ts';
import type { ClockPass, SessionClock } from './sessionClock.ts';

/** Cadences are counted in these minutes, however short the running period of a development run is. */
export const TICK_PERIOD_MS = 60_000;

type TimerHandle = ReturnType<typeof setInterval>;

export interface TickerTimers {
  repeat(run: () => void, periodMs: number): TimerHandle;
  cancel(handle: TimerHandle): void;
}

export interface TickerOptions {
  readonly now?: () => number;
  readonly timers?: TickerTimers;
  /** Times each pass, so that a stall can be named by the pass that held the thread. */
  readonly steps?: PassSteps;
  readonly periodMs?: number;
}

/** What one pass threw; several passes that failed in one tick are told together. */
export class ClockPassError extends Error {
  override readonly name = 'ClockPassError';
  readonly pass: string;

  constructor(pass: string, cause: unknown) {
    super(`${pass}: ${errorWords(cause)}`, { cause });
    this.pass = pass;
  }
}

interface Registration {
  readonly name: string;
  readonly pass: ClockPass;
  readonly ticksBetween: number;
  ticks: number;
}

interface Failure {
  readonly pass: string;
  readonly error: unknown;
}

const platformTimers: TickerTimers = {
  repeat: (run, periodMs) => setInterval(run, periodMs),
  cancel: (handle) => clearInterval(handle),
};

/**
 * The home's one clock. Whatever the core does again and again is a named pass on it: one interval drives them
 * all, and the passes of one tick run in registration order on the same reading.
 */
export class Ticker implements SessionClock {
  readonly now: () => number;
  readonly #timers: TickerTimers;
  readonly #steps: PassSteps | undefined;
  readonly #periodMs: number;
  readonly #registrations = new Map<string, Registration>();
  #interval: TimerHandle | undefined;
  #sweeping = false;

  constructor(options: TickerOptions = {}) {
    this.now = options.now ?? Date.now;
    this.#timers = options.timers ?? platformTimers;
    this.#steps = options.steps;
    this.#periodMs = options.periodMs ?? TICK_PERIOD_MS;
  }

  register(name: string, everyMs: number, pass: ClockPass): () => void {
    const ticksBetween = everyMs / TICK_PERIOD_MS;
    if (!Number.isInteger(ticksBetween) || ticksBetween < 1) {
      throw new Error(
        `The clock pass "${name}" must run at a whole number of minutes, not every ${everyMs} ms`,
      );
    }
    if (this.#registrations.has(name)) throw new Error(`The clock already has a pass named "${name}"`);
    const registration = { name, pass, ticksBetween, ticks: 0 };
    this.#registrations.set(name, registration);
    return () => {
      if (this.#registrations.get(name) === registration) this.#registrations.delete(name);
    };
  }

  start(): void {
    this.#interval ??= this.#timers.repeat(() => void this.#sweep(), this.#periodMs);
  }

  stop(): void {
    if (this.#interval === undefined) return;
    this.#timers.cancel(this.#interval);
    this.#interval = undefined;
  }

  /** Runs one tick at once, and throws what its passes threw after all of them ran. */
  tick(): void {
    const now = this.#beginTick();
    const failures: Failure[] = [];
    for (const registration of this.#due()) this.#run(registration, now, failures);
    const error = combined(failures);
    if (error !== undefined) throw error.thrown;
  }

  /**
   * What each firing of the interval does: a tick that lets waiting input be served before each pass. A firing
   * that finds the last sweep still under way is dropped, and a stop ends the sweep before its next pass.
   */
  async #sweep(): Promise<void> {
    const interval = this.#interval;
    if (this.#sweeping || interval === undefined) return;
    this.#sweeping = true;
    const now = this.#beginTick();
    const failures: Failure[] = [];
    for (const registration of this.#due()) {
      await nextTurn();
      if (this.#interval !== interval) break;
      this.#run(registration, now, failures);
    }
    this.#sweeping = false;
    const error = combined(failures);
    if (error !== undefined) {
      queueMicrotask(() => {
        throw error.thrown;
      });
    }
  }

  #beginTick(): number {
    const now = this.now();
    this.#steps?.passStarted();
    return now;
  }

  /** Counts one more tick for every pass and answers those whose turn it is. */
  #due(): readonly Registration[] {
    return [...this.#registrations.values()].filter((registration) => {
      registration.ticks = (registration.ticks + 1) % registration.ticksBetween;
      return registration.ticks === 0;
    });
  }

  #run(registration: Registration, now: number, failures: Failure[]): void {
    const { name, pass } = registration;
    if (this.#registrations.get(name) !== registration) return;
    try {
      if (this.#steps === undefined) void pass(now);
      else void this.#steps.run(name, () => pass(now));
    } catch (error) {
      failures.push({ pass: name, error });
    }
  }
}

/** A single failure stays the very error that was thrown. */
function combined(failures: readonly Failure[]): { readonly thrown: unknown } | undefined {
  const [first, ...others] = failures;
  if (first === undefined) return undefined;
  if (others.length === 0) return { thrown: first.error };
  const errors = failures.map(({ pass, error }) => new ClockPassError(pass, error));
  return {
    thrown: new AggregateError(errors, `Clock passes failed: ${errors.map((e) => e.message).join('; ')}`),
  };
}
