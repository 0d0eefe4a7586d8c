/*
 * Wires quota upkeep to two event sources for the life of the program: pushed Claude rate limits
 * go into the account readings, and account changes make the quota service update itself. Both
 * subscriptions are handed to `closing`, which ends them when it is disposed.
 */
import type { AccountVault } from '../accounts/accountVault.ts';
import type { ClaudeRateLimit } from '../claude/events/normaliser.ts';
import type { Listeners } from '../common/listeners.ts';
import type { AccountReadings } from './accountReadings.ts';
import type { QuotaService } from './quotaService.ts';

export interface StartedQuota {
  readonly quota: QuotaService;
  readonly accountReadings: AccountReadings;
  readonly accounts: Pick<AccountVault, 'onChange'>;
  readonly claudeRateLimits: Pick<Listeners<[accountId: string, reading: ClaudeRateLimit]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

/** Has the accounts' cut-offs and the readings know of each other. */
export function startQuota(services: StartedQuota): void {
  const { quota, accountReadings, accounts, claudeRateLimits, closing } = services;
  closing.defer(claudeRateLimits.subscribe((...reading) => accountReadings.pushed.record(...reading)));
  closing.defer(
    accounts.onChange(({ what }) => {
      // A cut-off only restamps; every other kind of change, including one added later, falls
      // through to `recatalog`.
      if (what === 'cut-off') quota.restamp();
      else quota.recatalog();
    }),
  );
}
