/*
 * Measures how fast the quotas of many accounts are read and how fast a route is previewed over
 * many models, with the figures for own endpoints between them. Reading goes over HTTP to test
 * vendors with set delays and is judged against the slowest of them. The preview wires the real
 * router, selector and catalog to fixed data in memory. All of that is built once, before the
 * timing, so a timed round is one preview call.
 */
import { ModelSlots } from '../../src/core/models/modelSlots.ts';
import { buildModelsCatalog } from '../../src/core/quota/modelsCatalog.ts';
import { createQuotaFetcher } from '../../src/core/quota/quotaFetcher.ts';
import { createQuotaHttp } from '../../src/core/quota/quotaHttp.ts';
import { vendorReaders } from '../../src/core/quota/vendors/vendorReaders.ts';
import { AccountSelector } from '../../src/core/routing/accountSelector.ts';
import { NO_PLACED_WORK, PlacedWorkScores } from '../../src/core/routing/placedWorkScores.ts';
import { Router } from '../../src/core/routing/router.ts';
import { openInMemoryDatabase } from '../../src/core/storage/database.ts';
import { DecisionStore } from '../../src/core/storage/decisionStore.ts';
import { SettingsStore } from '../../src/core/storage/settings/settingsStore.ts';
import { servedProviderOf } from '../../src/shared/modelNames.ts';
import type { QuotaProviderView } from '../../src/shared/records/quota.ts';
import { Vendors } from '../../test/standins/vendors.ts';
import { atMost, type Figure, medianMs } from '../figures.ts';
import { ownEndpointFigures } from '../ownEndpointFigures.ts';

const ACCOUNTS = 20;
const SLOWEST_MS = 200;
const ROUNDS = 5;
const MODELS = 1_000;
const PREVIEWS = 50;

/** How long it takes to know what the accounts have left, and to choose among many models by that. */
export default async function* (): AsyncGenerator<Figure> {
  // Whatever is deferred here runs when the generator ends, also when it fails or its caller stops
  // early.
  await using closing = new AsyncDisposableStack();
  const vendors = await Vendors.start({ after: (end) => closing.defer(() => void end()) });
  const providers = [
    ['openai-codex', 'codex'],
    ['anthropic-claude', 'claude'],
    ['xai', 'grok'],
  ] as const;
  const accounts = Array.from({ length: ACCOUNTS }, (_, place) => {
    const accountId = `account-${place}`;
    // The delays rise from 10 ms to 200 ms in steps of 10. Read one after another they would add
    // up to 2,100 ms, 10.5 times the slowest, so the ceiling of 1.5 holds only if the reads
    // overlap.
    vendors.accounts.set(accountId, { left: [50], takesMs: (SLOWEST_MS * (place + 1)) / ACCOUNTS });
    // The three providers take turns, which gives them 7, 7 and 6 accounts. The remainder is
    // always a valid place; the fallback is there for the type.
    const [piId, quotaId] = providers[place % providers.length] ?? providers[0];
    return { accountId, accountLabel: accountId, piId, quotaId, providerLabel: quotaId };
  });
  const read = createQuotaFetcher({
    auth: {
      accounts: () => accounts,
      // The key handed out is the account's id, the same text under which the vendors hold its
      // delay.
      resolve: async (accountId) => ({ apiKey: accountId, usingOAuth: false }),
    },
    http: createQuotaHttp(),
    readers: vendorReaders({}),
    models: () => [],
    now: Date.now,
  });
  const ratio = (await medianMs(read, ROUNDS)) / SLOWEST_MS;
  yield atMost(`models: reading ${ACCOUNTS} accounts, by the slowest vendor`, ratio, 'times', 1.5);

  yield* ownEndpointFigures();

  const preview = previewOver(MODELS);
  yield atMost(`models: a preview over ${MODELS} models`, await medianMs(preview, PREVIEWS), 'ms', 20);
}

/** Previews a route over so many models at their levels, on several accounts; what the record holds is read before. */
function previewOver(count: number): () => void {
  // One moment serves for everything here, so that windows and ages do not shift between the first
  // preview and the last.
  const now = Date.now();
  // The two providers get every other model, 500 each of 1,000. The place at the end keeps ids
  // apart where the remainder repeats: 1 and 98 give line-1-1 and line-1-98.
  const models = Array.from({ length: count }, (_, place) => ({
    provider: place % 2 === 0 ? 'openai-codex' : 'xai',
    id: `line-${place % 97}-${place}`,
    name: `Model ${place}`,
    readsPictures: true,
  }));
  const settings = new SettingsStore(openInMemoryDatabase());
  // Gives each model a single level, so the preview has as many pairs of model and level as there
  // are models.
  settings.setModelSlots({
    version: 1,
    assignments: Object.fromEntries(models.map(({ provider, id }) => [`${provider}/${id}`, ['high']])),
    seen: [],
  });
  // Two accounts for each of two providers. The account id is the row's place as text, and
  // modelsOf below turns it back into an index, so the two must stay equal.
  const rows = ['codex', 'grok', 'codex', 'grok'].map((provider, place): QuotaProviderView => {
    // Seven days long, in seconds, and due to reset one day from now, in milliseconds.
    const window = { label: 'week', resetsAtMs: now + 86_400_000, windowSeconds: 604_800 };
    const windows = [
      { ...window, id: 'weekly', percentRemaining: 40 + place },
      { ...window, id: `model:line-1-${place}:7d`, percentRemaining: 10 },
    ];
    return { provider, label: '', accountId: `${place}`, status: 'ok', stale: false, windows };
  });
  const catalog = buildModelsCatalog(models, rows, new Date(now).toISOString());
  const accounts = rows.map(({ accountId: id = '', provider }) => ({
    id,
    label: id,
    kind: 'api_key' as const,
    enabled: true,
    createdAt: now,
    providerId: servedProviderOf(provider),
  }));
  // Grouped once, outside the timed call, so the pool only looks a provider up.
  const modelsOf = Map.groupBy(models, ({ provider }) => provider);
  const placedWork = new PlacedWorkScores({
    settings,
    usage: { usedOn: () => 0 },
    readPlaced: async () => NO_PLACED_WORK,
  });
  const decisions = new DecisionStore(openInMemoryDatabase());
  const selector = new AccountSelector({
    pool: {
      list: (provider) => accounts.filter(({ providerId }) => providerId === provider),
      get: (accountId) => accounts.find(({ id }) => id === accountId),
      connectedSync: () => true,
      withheldReason: () => undefined,
      pinnedAccount: () => undefined,
      onChange: () => () => {},
      // An unknown account, or a provider without models, gives an empty list.
      modelsOf: (accountId) => modelsOf.get(accounts[Number(accountId)]?.providerId ?? '') ?? [],
    },
    quota: { latest: () => ({ generatedAt: new Date(now).toISOString(), fetchedAt: now, providers: rows }) },
    flagshipAccountId: () => '0',
    decisions,
    placedWork,
    readPlaced: async () => NO_PLACED_WORK,
    now: () => now,
  });
  const router = new Router({
    decisions,
    settings,
    quota: { latestModels: () => catalog },
    readings: () => rows,
    availableModels: () => models,
    slots: new ModelSlots({ settings, accounts: () => [] }),
    placedWork,
    // Joins the two halves: the router asks the selector, which answers from the same rows that
    // the catalog was built from.
    accountsFor: (placed) => selector.accountsFor(placed),
    now: () => now,
  });
  // Drops the preview's result, so that the timer is handed a plain call that returns nothing.
  return () => void router.preview('', { kind: 'research' }, { placed: NO_PLACED_WORK, images: true });
}
