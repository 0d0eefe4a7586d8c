import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { ServedModels } from '../models/servedModels.ts';
import type { AccountVault } from './accountVault.ts';
import { CredentialHealthService } from './credentialHealthService.ts';

/** How often it is looked whether a list of models has grown old. */
const LISTS_PERIOD_MS = 60 * TICK_PERIOD_MS;

export interface StartedAccounts {
  readonly accounts: AccountVault;
  readonly servedModels: Pick<ServedModels, 'refreshOld'>;
  readonly ticker: SessionClock;
  readonly closing: AsyncDisposableStack;
}

/** Reads how the accounts stand, and has their sign-ins renewed and their lists of models kept up. */
export function startAccounts({ accounts, servedModels, ticker, closing }: StartedAccounts): void {
  const health = new CredentialHealthService({
    host: {
      listEnabled: () => accounts.list().flatMap(({ id, enabled }) => (enabled ? id : [])),
      health: (accountId) => accounts.health(accountId, { fresh: true }),
      renew: (accountId, reason) => accounts.renew(accountId, reason),
    },
  });
  closing.defer(ticker.register('credential-health', TICK_PERIOD_MS, () => void health.tick()));
  const listModels = (maxAgeMs?: number) => {
    accounts.refreshCatalogs(maxAgeMs).catch((error: unknown) => {
      console.error('[models] The lists of models could not be read:', error);
    });
  };
  closing.defer(
    ticker.register('model-lists', LISTS_PERIOD_MS, () => {
      void servedModels.refreshOld();
      listModels();
    }),
  );
  void accounts.views();
  // Only what was never listed: the runtime takes long to load.
  listModels(Number.POSITIVE_INFINITY);
}
