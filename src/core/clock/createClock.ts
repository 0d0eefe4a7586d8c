import type { HostCapabilities } from '../host.ts';
import { PassSteps } from './passSteps.ts';
import { Ticker } from './ticker.ts';
import { tickPeriodFor } from './tickPeriod.ts';

/** The one clock. It stands still until everything that has a pass on it is there. */
export function createClock({ host }: { readonly host: Pick<HostCapabilities, 'app'> }) {
  const passSteps = new PassSteps();
  const periodMs = tickPeriodFor(host.app.packaged, process.env);
  return { passSteps, ticker: new Ticker({ periodMs, steps: passSteps }) };
}
