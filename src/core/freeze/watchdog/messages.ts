import type { SourceIdentity } from '../../../shared/records/sourceIdentity.ts';
import type { PassTiming, StepMark } from '../../clock/passSteps.ts';
import type { WindowState } from '../../host.ts';
import type { Collections, FreezeLine } from '../freezeLine.ts';

/** The sign of life that the main thread gives again and again. */
export interface Beat {
  /** How long the main thread took for a small fixed computation just now. */
  readonly probeNs: number;
  /** What the main thread has used of the processor so far, in microseconds. */
  readonly cpu: NodeJS.CpuUsage;
  /** Absent when none ran since the last beat. */
  readonly gc?: Collections;
  /** Absent while it stays as it was. */
  readonly window?: WindowState;
}

/** Where the watchdog keeps what it finds, and which build it watches. */
export interface Watch {
  readonly freezes: string;
  readonly passes: string;
  readonly build: SourceIdentity;
}

export type ToWatchdog =
  | { readonly watch: Watch }
  | { readonly beat: Beat }
  | { readonly mark: StepMark }
  | { readonly pass: PassTiming }
  | { readonly end: true };

/** That every unfinished stall of earlier runs was handed over, or a line of the freeze record. */
export type FromWatchdog = { readonly recovered: true } | FreezeLine;
