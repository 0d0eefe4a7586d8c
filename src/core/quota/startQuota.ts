import type { AccountVault } from '../accounts/accountVault.ts';
import type { ClaudeRateLimit } from '../claude/events/normaliser.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { Listeners } from '../common/listeners.ts';
import type { AccountReadings } from './accountReadings.ts';
import type { QuotaService } from './quotaService.ts';
import { spentAllowanceHold } from './spentAllowance.ts';

export interface StartedQuota {
  readonly quota: QuotaService;
  readonly accountReadings: AccountReadings;
  readonly accounts: Pick<AccountVault, 'holdAgainstReadings' | 'onChange'>;
  readonly claudeRateLimits: Pick<Listeners<[accountId: string, reading: ClaudeRateLimit]>, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly closing: AsyncDisposableStack;
}

/** Has the accounts' cut-offs and the readings know of each other. */
export function startQuota(services: StartedQuota): void {
  const { quota, accountReadings, accounts, claudeRateLimits, ticker, closing } = services;
  accounts.holdAgainstReadings((account, cutOff) =>
    spentAllowanceHold({ cutOff, account, latest: quota.latest(), now: ticker.now() }),
  );
  closing.defer(claudeRateLimits.subscribe((...reading) => accountReadings.pushed.record(...reading)));
  closing.defer(
    accounts.onChange(({ what }) => {
      if (what === 'cut-off') quota.restamp();
      else quota.recatalog();
    }),
  );
}
