import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { TaskBrowsers } from './taskBrowsers.ts';

export interface StartedBrowsers {
  readonly taskBrowsers: { readonly browsers: Pick<TaskBrowsers, 'stopIdle'> } | undefined;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Stops the browsers that nobody uses. */
export function startBrowsers({ taskBrowsers, ticker, closing }: StartedBrowsers): void {
  if (!taskBrowsers) return;
  const { browsers } = taskBrowsers;
  closing.defer(ticker.register('idle-browsers', TICK_PERIOD_MS, () => browsers.stopIdle()));
}
