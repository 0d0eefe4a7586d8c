import type { ModelsCatalogView, QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';
import { type QuotaAccount, type QuotaAuth, readAccount, unread } from './accountRead.ts';
import { buildModelsCatalog, type ServableModel } from './modelsCatalog.ts';
import type { RefreshReason } from './quota.ts';
import type { QuotaHttp } from './quotaHttp.ts';
import type { RowOutcome, VendorReader } from './vendors/vendorReading.ts';
import { withWords } from './windowWords.ts';

export interface QuotaFetcherOptions {
  readonly auth: QuotaAuth;
  readonly http: QuotaHttp;
  /** The reader for a provider, by its id in sessions. */
  readonly readers: (providerId: string) => VendorReader;
  /** What the runtimes can serve now. */
  readonly models: () => readonly ServableModel[];
  readonly now: () => number;
  /** May answer a row that stands in for the one that was read. */
  readonly overlay?: (row: QuotaProviderView, readAt: number) => QuotaProviderView | undefined;
  /** The rows that need no vendor. */
  readonly pushed?: (readAt: number) => readonly QuotaProviderView[];
}

/** One read of every account, with the models that it bounds. */
export interface QuotaReading {
  readonly snapshot: QuotaSnapshotView;
  readonly catalog: ModelsCatalogView;
}

/** Makes the read of all accounts at once. What goes wrong with one is told in its row, and costs no other. */
export function createQuotaFetcher(
  options: QuotaFetcherOptions,
): (reason?: RefreshReason) => Promise<QuotaReading> {
  const { auth, http, readers, models, now, overlay, pushed } = options;
  return async (reason = 'interval') => {
    const fetchedAt = now();
    const generatedAt = new Date(fetchedAt).toISOString();
    const readRow = async (account: QuotaAccount) => {
      const reader = readers(account.piId);
      const read = { auth, http, reader, now: fetchedAt, allowPrompt: reason === 'demand' };
      const outcome = await readAccount(account, read).catch(() => unread('sensor_error'));
      const row = rowOf(account, outcome, fetchedAt);
      try {
        return overlay?.(row, fetchedAt) ?? row;
      } catch (error) {
        // As on a full disk, where what the reading proves can't be saved.
        console.error('[quota] What was read of an account could not be weighed:', error);
        return row;
      }
    };
    const rows = await Promise.all(auth.accounts().map(readRow));
    const providers = [...rows, ...(pushed?.(fetchedAt) ?? [])];
    return {
      snapshot: { generatedAt, fetchedAt, providers },
      catalog: buildModelsCatalog(models(), providers, generatedAt, fetchedAt),
    };
  };
}

function rowOf(
  { quotaId, providerLabel, accountId, accountLabel }: QuotaAccount,
  outcome: RowOutcome,
  now: number,
): QuotaProviderView {
  const windows = outcome.windows.map((window) => withWords(window, now));
  return {
    provider: quotaId,
    label: providerLabel,
    accountId,
    accountLabel,
    stale: false,
    ...outcome,
    windows,
  };
}
