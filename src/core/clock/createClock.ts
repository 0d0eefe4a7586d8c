import type { HostCapabilities } from '../host.ts';
import { Ticker } from './ticker.ts';
import { tickPeriodFor } from './tickPeriod.ts';

/** The one clock. It stands still until everything that has a pass on it is there. */
export function createClock({ host }: { readonly host: Pick<HostCapabilities, 'app'> }) {
  return { ticker: new Ticker({ periodMs: tickPeriodFor(host.app.packaged, process.env) }) };
}
