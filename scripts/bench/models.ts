import { createQuotaFetcher } from '../../src/core/quota/quotaFetcher.ts';
import { createQuotaHttp } from '../../src/core/quota/quotaHttp.ts';
import { vendorReaders } from '../../src/core/quota/vendors/vendorReaders.ts';
import { Vendors } from '../../test/standins/vendors.ts';
import { atMost, type Figure, medianMs } from '../figures.ts';

const ACCOUNTS = 20;
const SLOWEST_MS = 200;
const ROUNDS = 5;

/** How long it takes to know what the accounts have left. */
export default async function* (): AsyncGenerator<Figure> {
  await using closing = new AsyncDisposableStack();
  const vendors = await Vendors.start({ after: (end) => closing.defer(() => void end()) });
  const providers = [
    ['openai-codex', 'codex'],
    ['anthropic-claude', 'claude'],
    ['xai', 'grok'],
  ] as const;
  const accounts = Array.from({ length: ACCOUNTS }, (_, place) => {
    const accountId = `account-${place}`;
    vendors.accounts.set(accountId, { left: [50], takesMs: (SLOWEST_MS * (place + 1)) / ACCOUNTS });
    const [piId, quotaId] = providers[place % providers.length] ?? providers[0];
    return { accountId, accountLabel: accountId, piId, quotaId, providerLabel: quotaId };
  });
  const read = createQuotaFetcher({
    auth: {
      accounts: () => accounts,
      resolve: async (accountId) => ({ apiKey: accountId, usingOAuth: false }),
    },
    http: createQuotaHttp(),
    readers: vendorReaders({}),
    models: () => [],
    now: Date.now,
  });
  const ratio = (await medianMs(read, ROUNDS)) / SLOWEST_MS;
  yield atMost(`models: reading ${ACCOUNTS} accounts, by the slowest vendor`, ratio, 'times', 1.5);
}
