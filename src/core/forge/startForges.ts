import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { ForgeSignIns } from './signIns/forgeSignIns.ts';

/** Well within the time that a sign-in is renewed before its end. */
const CHECK_PERIOD_MS = 5 * TICK_PERIOD_MS;

export interface StartedForges {
  readonly forgeSignIns: Pick<ForgeSignIns, 'checkHealth'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Has the sign-ins to code hosts looked after. */
export function startForges({ forgeSignIns, ticker, closing }: StartedForges): void {
  const check = () => {
    forgeSignIns.checkHealth().catch((error: unknown) => {
      console.error('[forge] The sign-ins to code hosts could not be checked:', error);
    });
  };
  closing.defer(ticker.register('forge-sign-ins', CHECK_PERIOD_MS, check));
  check();
}
