/*
 * Registers the sweep with the ticker and ties both to closing. The stack unwinds in reverse, so
 * the sweep is unregistered before `stop` is awaited, which settles once a sweep already under way
 * has ended.
 */
import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { SavedOutsideData } from './savedOutsideData.ts';

export interface StartedOutsideWords {
  readonly savedOutsideData: SavedOutsideData;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** From now on words from outside go in time. */
export function startOutsideWords({ savedOutsideData, ticker, closing }: StartedOutsideWords): void {
  closing.defer(() => savedOutsideData.stop());
  closing.defer(ticker.register('outside-words', TICK_PERIOD_MS, () => savedOutsideData.sweep()));
}
