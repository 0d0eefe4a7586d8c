/*
 * Builds the parts that decide on which model and account a task runs, and joins them over the
 * stores and readers it is given. The router and the account selector need each other: the router
 * asks the selector which account a model would get, and the selector reads placed work through
 * the router. Both share one PlacedWorkScores and one clock, so their figures rest on the same
 * ground. Account state is read through functions at the time of asking, so changes need no
 * rebuilding.
 */
import { modelsOfAll, quotaProviderOf } from '../../shared/modelNames.ts';
import { CLAUDE_PROVIDER_ID } from '../../shared/providers.ts';
import type { QuotaProviderView } from '../../shared/records/quota.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { FileModels } from '../accounts/fileModels.ts';
import { claudeReasoningCapabilities } from '../claude/models.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import type { ModelSlots } from '../models/modelSlots.ts';
import { createReasoningLookup, type ModelRuntime } from '../pi/modelRuntime.ts';
import type { Quota } from '../quota/quota.ts';
import type { RecordReader } from '../recordReads/recordReader.ts';
import type { ModelRef } from '../session/contract.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { UsageStore } from '../storage/usage/usageStore.ts';
import { AccountSelector } from './accountSelector.ts';
import { reasoningChoiceIn, speedChoiceIn } from './crewChoices.ts';
import { CrewModels, type CrewModelsOptions } from './crewModels.ts';
import { PlacedWorkScores, type PlacedWorkScoresOptions } from './placedWorkScores.ts';
import { Router } from './router.ts';

/**
 * What the caller must supply; the wiring below narrows most of it before handing it on.
 */
export interface RoutingGround {
  readonly accounts: AccountVault;
  readonly fileModels: Pick<FileModels, 'list'>;
  /** The in-process runtime of no account. */
  readonly baseRuntime: () => Promise<ModelRuntime>;
  readonly modelSlots: ModelSlots;
  readonly modelsChanged: () => void;
  readonly quota: Quota;
  readonly settings: CrewModelsOptions['settings'] &
    PlacedWorkScoresOptions['settings'] &
    Pick<SettingsStore, 'getSteerwrightAccount'>;
  readonly decisions: DecisionStore;
  readonly usage: Pick<UsageStore, 'usedOn'>;
  readonly recordReader: Pick<RecordReader, 'placedWork'>;
  readonly ticker: Pick<SessionClock, 'now'>;
}

/** Which model and which account serve a task. */
export function createRouting(ground: RoutingGround) {
  const {
    accounts,
    fileModels,
    modelSlots,
    quota,
    settings,
    decisions,
    usage,
    recordReader,
    ticker,
    modelsChanged,
  } = ground;
  // Taken off the ticker and passed on as a bare function, so it has to work without its receiver.
  const { now } = ticker;
  const placedWork = new PlacedWorkScores({
    settings,
    usage,
    readPlaced: (query) => recordReader.placedWork(query),
  });
  const isOn = (accountId: string) =>
    accounts.get(accountId)?.enabled === true && accounts.connectedSync(accountId);
  // A function rather than a list, as accounts come and go during the life of the router.
  const serving = () => accounts.list().filter(({ id }) => isOn(id) && accounts.servesSync(id));
  const router = new Router({
    decisions,
    settings,
    quota,
    slots: modelSlots,
    placedWork,
    // The selector is declared further down, so it may be reached only through this function.
    // Passing it directly, or calling this while the Router is being constructed, would fail on a
    // constant that isn't set yet.
    accountsFor: (placed) => selector.accountsFor(placed),
    availableModels: () =>
      modelsOfAll([{ models: accounts.availableModels() }, { models: fileModels.list() }]),
    // True as well when no account serves, since every holds for an empty list. One serving
    // account whose models are still empty makes it false.
    poolRead: () => serving().every(({ id }) => accounts.modelsOf(id).length > 0),
    // Gives one row per serving account, in the order of the accounts; rows of accounts that don't
    // serve are dropped.
    readings() {
      const rows = new Map(quota.latest()?.providers.map((row) => [row.accountId, row]));
      return serving().map(({ id, providerId }) => rows.get(id) ?? unread(id, providerId));
    },
    withheld: () =>
      accounts.list().flatMap(({ id, providerId, enabled }) => {
        const reason = enabled ? accounts.withheldReason(id) : undefined;
        // A provider is reported only while none of its accounts serves. With one account signed
        // out and another serving, nothing is said; once the second stops too, each enabled
        // account with a reason gets its entry.
        if (reason === undefined || serving().some((other) => other.providerId === providerId)) return [];
        return {
          provider: providerId,
          reason: reason === 'needs_reauth' ? 'signed_out' : reason,
          models: accounts.modelsOf(id),
        };
      }),
    now,
  });
  const selector: AccountSelector = new AccountSelector({
    pool: accounts,
    quota,
    flagshipAccountId: () => settings.getSteerwrightAccount(),
    decisions,
    placedWork,
    readPlaced: () => router.readPlaced(),
    now,
  });
  /** The runtimes are loaded for this, so it is asked only where somebody looks at the choices. */
  const reasoning = async () => {
    const own = accounts.list().filter(({ id }) => accounts.binding(id)?.via === 'pi-runtime');
    // Settled rather than all, so that one runtime that fails to load doesn't take the levels of
    // the others with it. The base runtime is loaded only when file models exist.
    const read = await Promise.allSettled([
      ...own.map(({ id }) => accounts.runtimeFor(id)),
      ...(fileModels.list().length > 0 ? [ground.baseRuntime()] : []),
    ]);
    const runtimes = read.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
    const levelsOf = await createReasoningLookup(runtimes);
    // Claude models are answered from their own table, the others from the loaded runtimes.
    return (model: ModelRef) =>
      model.provider === CLAUDE_PROVIDER_ID ? claudeReasoningCapabilities(model.id) : levelsOf(model);
  };
  const crewModels = new CrewModels({
    slots: modelSlots,
    settings,
    reasoning,
    // One enabled account of the provider that lists the model is enough.
    isCustomChecked: ({ provider, id }) =>
      accounts
        .list(provider)
        .some((account) => account.enabled && accounts.modelsOf(account.id).some((model) => model.id === id)),
    changed: modelsChanged,
  });
  return {
    crewModels,
    taskRouter: router,
    taskAccounts: selector,
    placedWork,
    reasoningChoice: reasoningChoiceIn(settings),
    speedChoice: speedChoiceIn(settings),
    /**
     * A preparation and the decision that uses it run here as one piece of work, so that each knows of the work that the
     * one before has placed.
     */
    routeOrder: new QueueOfOne(),
  };
}

/** An account that nobody has read yet can serve. */
function unread(accountId: string, providerId: string): QuotaProviderView {
  // The empty windows claim no limit, so the account isn't taken for spent merely because its
  // quota is unknown.
  const provider = quotaProviderOf(providerId);
  return { provider, label: provider, accountId, status: 'unavailable', stale: false, windows: [] };
}
