import type { QuotaSignals } from '../../../../shared/records/quota.ts';

type Pace = QuotaSignals['pace'];

/** How a meter's bar is drawn for the speed at which the allowance is used. */
export const PACE_TONES = {
  ahead: 'warn',
  mixed: 'warn',
  on_pace: 'ok',
  behind: 'ok',
  unknown: 'plain',
} as const satisfies Readonly<Record<Pace, string>>;

export interface QuotaMeter {
  /** Absent when it was not read, which is never zero. */
  readonly percentRemaining?: number | undefined;
  readonly pace?: Pace | undefined;
  /** How far the window's time has run. */
  readonly clockPercent?: number | undefined;
  readonly stale?: boolean;
}

export interface QuotaMeterLook {
  readonly fill: number;
  readonly bar: 'idle' | 'danger' | (typeof PACE_TONES)[Pace];
  readonly figure: 'fg-1' | 'fg-3' | 'danger' | 'warn';
  readonly text: string;
  readonly clock?: number;
}

/** From here down an allowance is nearly gone. */
const LOW_PERCENT = 10;

/** The look of one small meter. */
export function quotaMicroMeterLook({
  percentRemaining: left,
  pace = 'unknown',
  clockPercent,
  stale = false,
}: QuotaMeter): QuotaMeterLook {
  const isLow = left !== undefined && left <= LOW_PERCENT;
  return {
    fill: left === undefined ? 0 : percent(left),
    bar: stale ? 'idle' : isLow ? 'danger' : PACE_TONES[pace],
    figure: stale || left === undefined ? 'fg-3' : left < 20 ? 'danger' : left < 50 ? 'warn' : 'fg-1',
    text: left === undefined ? '–' : `${Math.round(left)}%`,
    ...(clockPercent !== undefined && { clock: percent(clockPercent) }),
  };
}

function percent(value: number): number {
  return Math.min(100, Math.max(0, value));
}
