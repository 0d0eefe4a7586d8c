import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { AppDatabase } from './database.ts';

export interface StartedStores {
  readonly db: Pick<AppDatabase, 'writeWaiting'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Has the clock try what could not be written yet, for a home that writes nothing else meanwhile. */
export function startStores({ db, ticker, closing }: StartedStores): void {
  closing.defer(ticker.register('waiting-writes', TICK_PERIOD_MS, () => db.writeWaiting()));
}
