/*
 * Applies the connection file once at the start, then lets the ticker look for changes to it; what
 * the registration returns is run when the closing stack is disposed.
 */
import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import type { ConnectionFile } from './connectionFile.ts';

export interface StartedConnectionFile {
  readonly connectionFile: Pick<ConnectionFile, 'reapply' | 'reapplyIfChanged'>;
  readonly ticker: SessionClock;
  readonly closing: AsyncDisposableStack;
}

export function startConnectionFile({ connectionFile, ticker, closing }: StartedConnectionFile): void {
  connectionFile.reapply();
  closing.defer(ticker.register('connection-file', TICK_PERIOD_MS, () => connectionFile.reapplyIfChanged()));
}
