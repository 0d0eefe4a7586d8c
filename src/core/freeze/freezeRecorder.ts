import { constants, PerformanceObserver } from 'node:perf_hooks';
import { z } from 'zod';
import type { PassSteps } from '../clock/passSteps.ts';
import type { HostWatchdog, WindowState } from '../host.ts';
import { type Collections, type FreezeLine, freezeLineSchema } from './freezeLine.ts';
import type { FreezeTally } from './freezeTally.ts';
import type { Beat, ToWatchdog, Watch } from './watchdog/messages.ts';

const BEAT_MS = 150;
/** Asking for the window's state costs more than all the rest of a beat. */
export const WINDOW_READ_BEATS = 7;
const PROBE_ROUNDS = 500;

const recoveredSchema = z.object({ recovered: z.literal(true) });
const fullSchema = z.object({ detail: z.object({ kind: z.literal(constants.NODE_PERFORMANCE_GC_MAJOR) }) });

export interface FreezeRecorderOptions {
  readonly watchdog: HostWatchdog;
  readonly watch: Watch;
  readonly steps: Pick<PassSteps, 'listen'>;
  readonly tally: Pick<FreezeTally, 'add' | 'flush'>;
  /** Hears each incident, also those of earlier runs. */
  readonly onFreeze: (line: FreezeLine) => void;
  /** All incidents of earlier runs are in the tally. */
  readonly onRecovered: () => void;
  readonly windowState?: (() => WindowState) | undefined;
}

/** The main thread's half: it gives the watchdog a sign of life again and again, and keeps what that found. */
export class FreezeRecorder {
  readonly #options: FreezeRecorderOptions;
  #isRecovered = false;
  #beats = 0;
  #window: WindowState | undefined;
  #gc: Collections | undefined;

  constructor(options: FreezeRecorderOptions) {
    this.#options = options;
  }

  /** Begins the watching; the answer ends it. */
  start(): () => void {
    const { watchdog, watch, steps } = this.#options;
    const post = (message: ToWatchdog) => watchdog.post(message);
    watchdog.onMessage((message) => this.#hear(message));
    post({ watch });
    const endSteps = steps.listen({
      mark: (mark) => post({ mark }),
      pass: (pass) => post({ pass }),
    });
    const collections = new PerformanceObserver((list) => {
      for (const collection of list.getEntries()) this.#collected(collection);
    });
    collections.observe({ entryTypes: ['gc'] });
    this.#beat();
    // Collections are told two turns of the loop after they ran.
    const beats = setInterval(() => setImmediate(() => setImmediate(() => this.#beat())), BEAT_MS).unref();
    return () => {
      clearInterval(beats);
      collections.disconnect();
      // Otherwise the beats that stay away from now on would be a stall.
      post({ end: true });
      endSteps();
    };
  }

  #beat(): void {
    const window = this.#changedWindow();
    const gc = this.#gc;
    this.#gc = undefined;
    const probeNs = probe();
    const cpu = process.threadCpuUsage();
    const beat: Beat = { probeNs, cpu, ...(gc && { gc }), ...(window && { window }) };
    this.#options.watchdog.post({ beat });
  }

  #changedWindow(): WindowState | undefined {
    const isDue = this.#beats % WINDOW_READ_BEATS === 0;
    this.#beats += 1;
    const state = isDue ? this.#options.windowState?.() : undefined;
    if (state === undefined || state === this.#window) return undefined;
    this.#window = state;
    return state;
  }

  #collected(collection: PerformanceEntry): void {
    const ms = collection.duration;
    const isFull = fullSchema.safeParse(collection).success;
    const { count, ms: before, fullMs } = this.#gc ?? { count: 0, ms: 0, fullMs: 0 };
    this.#gc = { count: count + 1, ms: before + ms, fullMs: fullMs + (isFull ? ms : 0) };
  }

  #hear(message: unknown): void {
    const { tally, onFreeze, onRecovered } = this.#options;
    if (recoveredSchema.safeParse(message).success) {
      this.#isRecovered = true;
      tally.flush();
      onRecovered();
      return;
    }
    const line = freezeLineSchema.safeParse(message).data;
    if (line === undefined) return;
    tally.add(line);
    if (this.#isRecovered) tally.flush();
    onFreeze(line);
  }
}

/** The time of a small computation that is always the same, in nanoseconds: it tells a slow computer from a busy app. */
function probe(): number {
  const start = process.hrtime.bigint();
  let sum = 0;
  for (let round = 0; round < PROBE_ROUNDS; round += 1) sum = (sum + round * 31) % 65_521;
  const took = Number(process.hrtime.bigint() - start);
  // Its sum is used, so that no compiler leaves the work out.
  return sum < 0 ? 0 : took;
}
