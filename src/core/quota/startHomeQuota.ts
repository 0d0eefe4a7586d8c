import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import { quotaRefreshed } from '../fanOuts.ts';
import type { createHomeQuota } from './createHomeQuota.ts';
import type { QuotaService } from './quotaService.ts';

const READ_PERIOD_MS = 5 * TICK_PERIOD_MS;
/** The sign-ins of most accounts lie behind the model runtime, whose loading would hold up the window. */
const FIRST_READ_AFTER_MS = 5_000;

export interface StartedHomeQuota extends ReturnType<typeof createHomeQuota> {
  readonly quota: QuotaService;
  readonly ticker: SessionClock;
  readonly closing: AsyncDisposableStack;
}

/** Reads what the accounts have left, soon after the start and then again and again. */
export function startHomeQuota({ quota, homeQuota, ticker, closing }: StartedHomeQuota): void {
  closing.defer(
    quota.refreshed.subscribe((snapshot) => quotaRefreshed(snapshot, ticker.now(), homeQuota.followers())),
  );
  closing.defer(ticker.register('quota', READ_PERIOD_MS, () => void quota.refresh('interval')));
  const first = setTimeout(() => void quota.refresh('startup'), FIRST_READ_AFTER_MS).unref();
  closing.defer(() => clearTimeout(first));
}
