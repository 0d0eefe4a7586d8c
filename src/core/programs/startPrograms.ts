/*
 * Ties the running of scripts to the record, the clock and the app's closing.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { Programs } from './programs.ts';

export interface StartedPrograms {
  readonly programs: Programs;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Has the scripts that the last run left go on. */
export function startPrograms({ programs, ticker, closing }: StartedPrograms): void {
  closing.defer(programs.watch());
  // Deferred last and so undone first: the ticks end before the scripts are stopped.
  closing.defer(ticker.register('programs', TICK_PERIOD_MS, () => programs.look()));
}
