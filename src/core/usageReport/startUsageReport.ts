/*
 * Feeds the reporter from recorded usage and core events, and has the company's setup refreshed by
 * the ticker. What undoes each step goes on the `closing` stack, which runs in reverse order.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { CoreEventBus } from '../events.ts';
import type { UsageStore } from '../storage/usage/usageStore.ts';
import type { CompanyDestination } from './companyDestination.ts';
import { type UsageConnection, withinQuit } from './usageConnection.ts';
import type { UsageReporter } from './usageReporter.ts';

/** A company changes its setup seldom. */
const COMPANY_SETUP_MS = 10 * TICK_PERIOD_MS;

export interface StartedUsageReport {
  readonly usage: Pick<UsageStore, 'onRecord'>;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
  readonly usageReporter: UsageReporter;
  readonly usageConnection: Pick<UsageConnection, 'stop'>;
  readonly companyDestination: Pick<CompanyDestination, 'refresh'>;
}

export function startUsageReport(started: StartedUsageReport): void {
  const { usage, events, ticker, closing, usageReporter, usageConnection, companyDestination } = started;
  // Deferred first so that it runs last, once the subscriptions below have been undone. `stop`
  // sends what waits at that moment, so `flush` has to come before it. `withinQuit` caps both
  // together at two seconds.
  closing.defer(() => withinQuit(usageReporter.flush().then(() => usageConnection.stop())));
  closing.defer(usage.onRecord((used) => usageReporter.report(used)));
  closing.defer(
    events.subscribe((...push) => {
      if (push[0] === 'amx:event') usageReporter.hear(push[1]);
    }),
  );
  closing.defer(ticker.register('usage-report-setup', COMPANY_SETUP_MS, () => companyDestination.refresh()));
}
