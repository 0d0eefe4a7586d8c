import { loadavg, totalmem, uptime } from 'node:os';
import type { SourceIdentity } from '../../../shared/records/sourceIdentity.ts';
import type { StepMark } from '../../clock/passSteps.ts';
import { randomId } from '../../common/randomId.ts';
import type { WindowState } from '../../host.ts';
import type { FinishedFreeze, StackFrame, SystemReading } from '../freezeLine.ts';
import type { FreezeRecord } from './freezeRecord.ts';
import { readMainStack } from './mainStack.ts';
import type { Beat } from './messages.ts';

/** With no beat for this long, the main thread counts as stalled. */
export const FREEZE_THRESHOLD_MS = 320;
/** So late a look says that this thread was held up as well, as on a computer that stood still. */
const LATE_LOOK_MS = 100;
/** The steady clock stands still while the computer sleeps, and the one since its start goes on. */
const LEAST_SLEEP_MS = 1_000;
/** A stalled thread that used less of the processor than this share of its time was waiting. */
const WAITED_BELOW = 0.5;

export interface StallWatchOptions {
  readonly record: Pick<FreezeRecord, 'started' | 'finished'>;
  readonly build: SourceIdentity;
  readonly mark: () => StepMark;
  readonly tell: (line: FinishedFreeze) => void;
}

/** Reading a stack costs the main thread tens of milliseconds: on a computer that is out of breath, only now and then. */
const CAPTURES_AT_ONCE = 10;
const CAPTURE_AGAIN_MS = 30_000;

interface HeardBeat {
  readonly beat: Beat;
  readonly steadyMs: number;
  readonly at: Date;
  readonly sinceBootMs: number;
  readonly majorFaults: number;
  readonly minorFaults: number;
  readonly rssBytes: number;
}

interface Stall {
  readonly incidentId: string;
  readonly mark: StepMark;
  /** Absent where its stack wasn't asked for. */
  readonly capture?: { readonly requestedAt: Date; readonly end: () => void };
  captured?: { readonly at: Date; readonly frames: readonly StackFrame[] };
}

/** Notices that beats stay away, and finishes the incident from the beats on either side of the gap. */
export class StallWatch {
  readonly #options: StallWatchOptions;
  #last: HeardBeat | undefined;
  #stall: Stall | undefined;
  #window: WindowState | undefined;
  #fastestNs = Number.POSITIVE_INFINITY;
  /** When the last stacks were asked for. */
  #captures: readonly number[] = [];
  #look: NodeJS.Timeout | undefined;
  #lookDue = 0;

  constructor(options: StallWatchOptions) {
    this.#options = options;
  }

  hear(beat: Beat): void {
    const heard = heardNow(beat);
    this.#fastestNs = Math.min(this.#fastestNs, beat.probeNs);
    if (this.#stall && this.#last) this.#finish(this.#stall, this.#last, heard);
    this.#stall = undefined;
    this.#last = heard;
    this.#window = beat.window ?? this.#window;
    this.#lookLater();
  }

  stop(): void {
    clearTimeout(this.#look);
    this.#stall?.capture?.end();
  }

  #lookLater(): void {
    this.#look ??= setTimeout(() => {
      const isLate = performance.now() - this.#lookDue > LATE_LOOK_MS;
      const last = this.#last;
      // A beat that has arrived is heard before the look that follows.
      setImmediate(() => {
        if (last !== this.#last) return;
        if (isLate) this.#lookLater();
        else if (last) this.#stalled(last.at);
      });
    }, FREEZE_THRESHOLD_MS);
    this.#lookDue = performance.now() + FREEZE_THRESHOLD_MS;
    this.#look.refresh();
  }

  #stalled(at: Date): void {
    const incidentId = randomId(16);
    this.#options.record.started(incidentId, at);
    const mark = this.#options.mark();
    if (!this.#mayCapture()) {
      this.#stall = { incidentId, mark };
      return;
    }
    const requestedAt = new Date();
    const end = readMainStack((frames) => {
      stall.captured = { at: new Date(), frames };
    });
    const stall: Stall = { incidentId, mark, capture: { requestedAt, end } };
    this.#stall = stall;
  }

  #mayCapture(): boolean {
    const now = performance.now();
    const recent = this.#captures.filter((at) => now - at < CAPTURES_AT_ONCE * CAPTURE_AGAIN_MS);
    const isAllowed = recent.length < CAPTURES_AT_ONCE;
    this.#captures = isAllowed ? [...recent, now] : recent;
    return isAllowed;
  }

  #finish(stall: Stall, before: HeardBeat, after: HeardBeat): void {
    stall.capture?.end();
    const { record, build, tell } = this.#options;
    const wallMs = after.steadyMs - before.steadyMs;
    const cpuMs = (cpuMicros(after.beat) - cpuMicros(before.beat)) / 1_000;
    const sleptMs = after.sinceBootMs - before.sinceBootMs - wallMs;
    const { incidentId, mark, captured, capture } = stall;
    const { gc } = after.beat;
    const line: FinishedFreeze = {
      incidentId,
      at: before.at.toISOString(),
      wallMs,
      cpuMs,
      frames: [...(captured?.frames ?? [])],
      ...(cpuMs < wallMs * WAITED_BELOW && { uncertain: 'waited' as const }),
      ...(capture && { captureRequestedAt: capture.requestedAt.toISOString() }),
      ...(captured && { capturedAt: captured.at.toISOString() }),
      build,
      ...(this.#window && { window: this.#window }),
      speed: {
        beforeNs: before.beat.probeNs,
        afterNs: after.beat.probeNs,
        fastestNs: this.#fastestNs,
      },
      paging: {
        majorFaults: after.majorFaults - before.majorFaults,
        minorFaults: after.minorFaults - before.minorFaults,
        rssBeforeBytes: before.rssBytes,
        rssAfterBytes: after.rssBytes,
      },
      ...(gc && { gc }),
      ...(sleptMs > LEAST_SLEEP_MS && { sleep: { ms: sleptMs } }),
      system: systemReading(),
      ...(mark.running !== null && { step: mark.running }),
      ...(mark.unsettled.length > 0 && { unsettled: [...mark.unsettled] }),
    };
    record.finished(line);
    tell(line);
  }
}

function heardNow(beat: Beat): HeardBeat {
  const { majorPageFault, minorPageFault } = process.resourceUsage();
  return {
    beat,
    steadyMs: performance.now(),
    at: new Date(),
    sinceBootMs: uptime() * 1_000,
    majorFaults: majorPageFault,
    minorFaults: minorPageFault,
    rssBytes: process.memoryUsage.rss(),
  };
}

function cpuMicros({ cpu }: Beat): number {
  return cpu.user + cpu.system;
}

function systemReading(): SystemReading {
  const [load = 0] = loadavg();
  return { totalBytes: totalmem(), availableBytes: process.availableMemory(), load };
}
