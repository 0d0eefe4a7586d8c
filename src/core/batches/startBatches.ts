/*
 * Has the ticker call the batches' pass at the tick period, and ties both to the closing stack.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { Batches } from './batches.ts';

export interface StartedBatches {
  readonly batches: Batches;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Looks at the projects' batches by the clock. */
export function startBatches({ batches, ticker, closing }: StartedBatches): void {
  // Deferred first to run last: the stack unwinds in reverse, so the ticker's entry goes before
  // the batches close.
  closing.defer(() => batches.close());
  closing.defer(ticker.register('batches', TICK_PERIOD_MS, () => batches.pass()));
}
