/*
 * Puts together the reading of allowances and hands out the service, the readings, the hold and
 * the gates built on it. A read takes the accounts that are due, resolves their credentials, asks
 * the vendors, and passes each row through the account readings, which fill it in from the
 * service's latest snapshot. Rows of accounts left alone and of Bedrock join without a vendor
 * being asked. The parts refer to each other in a circle, so several reach the service through
 * functions that may run only once it exists.
 */
import { settingFrom } from '../../shared/common/environment.ts';
import { BEDROCK_PROVIDER_ID } from '../../shared/providers.ts';
import type { QuotaSnapshotView } from '../../shared/records/quota.ts';
import type { HeldAgainst } from '../accounts/accountStandings.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { FileModels } from '../accounts/fileModels.ts';
import { defaultClaudeConfigDir } from '../claude/configDir.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import type { ModelSlots } from '../models/modelSlots.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import type { QuotaSnapshotStore } from '../storage/quotaSnapshotStore.ts';
import type { UsageStore } from '../storage/usage/usageStore.ts';
import { AccountCredentials } from './accountCredentials.ts';
import { AccountReadings } from './accountReadings.ts';
import { bedrockRows } from './bedrockRows.ts';
import { buildModelsCatalog } from './modelsCatalog.ts';
import { createQuotaFetcher } from './quotaFetcher.ts';
import { createQuotaGates } from './quotaGates.ts';
import { createQuotaHttp } from './quotaHttp.ts';
import { QuotaService } from './quotaService.ts';
import { savedReading } from './savedReading.ts';
import { spentAllowanceHold } from './spentAllowance.ts';
import { vendorReaders } from './vendors/vendorReaders.ts';

export interface QuotaGround {
  readonly host: Pick<HostCapabilities, 'keychain'>;
  readonly accounts: AccountVault;
  readonly fileModels: Pick<FileModels, 'list'>;
  readonly modelSlots: Pick<ModelSlots, 'levels'>;
  readonly quotaSnapshots: QuotaSnapshotStore;
  readonly usage: Pick<UsageStore, 'monthlyAccountEstimate'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly closing: AsyncDisposableStack;
}

/** What the accounts have left, read from their vendors. */
export function createQuota(ground: QuotaGround) {
  const { host, accounts, modelSlots, quotaSnapshots, usage, ticker, events, closing } = ground;
  const { now } = ticker;
  // Aborted once, at closing, and then for good: a fetch begun after that fails at once too.
  const ended = new AbortController();
  // quota is declared further down, so latest has to stay a function. Calling it before that line
  // has run would throw.
  const accountReadings = new AccountReadings({ vault: accounts, latest: () => quota.latest(), now });
  const credentials = new AccountCredentials({
    vault: accounts,
    claudeConfigDir: defaultClaudeConfigDir(hostEnv()),
    keychain: host.keychain,
    sawLogin: accountReadings.sawLogin,
    now,
  });
  const models = () => accounts.availableModels();
  // Spreading credentials works because its methods are arrow functions held as own fields; a
  // prototype method would be lost. accounts is replaced so that asking for them also begins the
  // read in accountReadings. A request ends on its own signal or on the shared one, whichever
  // comes first.
  const readVendors = createQuotaFetcher({
    auth: { ...credentials, accounts: () => accountReadings.due(credentials.accounts()) },
    http: createQuotaHttp((address, init) =>
      fetch(address, {
        ...init,
        signal: AbortSignal.any([ended.signal, ...(init?.signal ? [init.signal] : [])]),
      }),
    ),
    readers: vendorReaders(process.env),
    models,
    now,
    overlay: accountReadings.take,
    // leftAlone answers from what due noted, so it has to be called after the accounts of the same
    // read were asked for.
    pushed: (readAt) => [
      ...accountReadings.leftAlone(readAt),
      ...bedrockRows(
        {
          accounts,
          monthlyEstimate: (accountId, at) =>
            usage.monthlyAccountEstimate(accountId, BEDROCK_PROVIDER_ID, at),
          isProfileUnavailable: (accountId) => accounts.bedrockProfileUnavailable(accountId),
        },
        readAt,
      ),
    ],
  });
  // The service closes before the running requests are aborted, so it is already closed when their
  // failures arrive.
  closing.defer(() => {
    quota.close();
    ended.abort();
  });
  // Models and time are taken at the call, so a catalog built later from the same snapshot can
  // differ.
  const catalogFor = ({ providers, generatedAt }: QuotaSnapshotView) =>
    buildModelsCatalog(models(), providers, generatedAt, now());
  // When set, this folder replaces the vendors altogether: the fetcher above is built but not
  // handed to the service.
  const saved = settingFrom(process.env, 'QUOTA_FIXTURE_DIR');
  const quota: QuotaService = new QuotaService({
    read: saved ? savedReading(saved) : readVendors,
    kept: quotaSnapshots,
    broadcast: (snapshot) => events.emit('amx:quota', snapshot),
    // A saved reading brings its own.
    ...(!saved && { catalogFor }),
    servesOnCredits: (accountId) => accounts.servesOnCredits(accountId),
  });
  const levels = () => modelSlots.levels();
  // Looks at the latest snapshot on each call, so a hold follows new readings without being set up
  // again.
  const readingsHold: HeldAgainst = (account, cutOff) =>
    spentAllowanceHold({ cutOff, account, latest: quota.latest(), now: now() });
  return {
    ...{ quota, accountReadings, readingsHold },
    quotaGates: createQuotaGates({
      ...{ accounts, levels, quota, now },
      // Listed at each call, so a change to the file models is seen without building the gates
      // anew.
      unbound: () => ground.fileModels.list(),
    }),
  };
}
