/*
 * Wires settings, accounts, session factories, the key file and the usage store into one
 * DecisionModels, and hands back only that. The person's own models are asked through question
 * turns, a provider's listed model through the runtime of an account picked for the question, and
 * a native vendor's through a row that exists only while its address is set. The answerer, the
 * available models and their levels are read through closures when a question needs them, so later
 * changes count. The native rows are built once, when createDecisions runs.
 */
import { settingFrom } from '../../shared/common/environment.ts';
import { providerOf } from '../../shared/providers.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import { noteFailedTurn } from '../accounts/failedTurn.ts';
import { sessionBinding } from '../accounts/sessionBinding.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { ModelSlots } from '../models/modelSlots.ts';
import {
  classifyWithProvider,
  DECISION_PROVIDERS,
  decisionModelsOf,
} from '../pi/decisions/providerDecisions.ts';
import type { ModelRuntime } from '../pi/modelRuntime.ts';
import type { TaskAccounts } from '../routing/routing.ts';
import type { SessionFactory } from '../session/contract.ts';
import { QuestionTurns } from '../session/questionTurns.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { UsageStore } from '../storage/usage/usageStore.ts';
import { AdaptedDecisionModel } from './adaptedModel.ts';
import {
  JevDecisionModel,
  type NativeDecisionRow,
  OUTSIDE_TIMEOUT_MS,
  ProviderDecisionModel,
} from './classifiers.ts';
import { DecisionKeyStore } from './decisionKeys.ts';
import { DecisionModels } from './decisionModels.ts';

export interface DecisionsGround {
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly settings: SettingsStore;
  readonly accounts: AccountVault;
  readonly modelSlots: Pick<ModelSlots, 'levels'>;
  readonly taskAccounts: Pick<TaskAccounts, 'pickForSpawn'>;
  readonly sessions: { readonly pi: SessionFactory; readonly claude: SessionFactory };
  readonly baseRuntime: () => Promise<ModelRuntime>;
  readonly usage: Pick<UsageStore, 'record'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** The one place that knows the native vendor: nothing else reaches its client or its keys. */
export function createDecisions(ground: DecisionsGround) {
  const { paths, settings, accounts, modelSlots, taskAccounts, sessions, usage, ticker } = ground;
  const turns = new QuestionTurns({
    factories: sessions,
    cwd: paths.userData,
    // The failure is noted without being waited for, so the bookkeeping on the account doesn't
    // hold up the answer.
    onFailure: (accountId, failure) => void noteFailedTurn(accounts, accountId, failure),
  });
  const adapted = new AdaptedDecisionModel({
    // The person's own models also step in when an outside model can't answer. The saved answerer
    // then names no offering of theirs, and 'auto' stands in for it.
    offering() {
      const { answerer } = settings.getDecisions();
      return answerer.kind === 'adapted' ? answerer.offering : 'auto';
    },
    available: () => accounts.availableModels(),
    levelsOf: (model) => modelSlots.levels()(model),
    // The account is picked anew for each question, under the owner that pays for it. Where none
    // is found, null goes to the binding in place of undefined.
    async bind({ provider, id }, owner) {
      const { accountId } = await taskAccounts.pickForSpawn(owner, provider, id);
      return sessionBinding(ground, accountId ?? null, provider);
    },
    turns,
  });
  const decisionModels = new DecisionModels({
    settings,
    adapted,
    provided: (provider, id) =>
      new ProviderDecisionModel({
        model: { provider, id },
        async classify(context, owner, signal) {
          const { accountId } = await taskAccounts.pickForSpawn(owner, provider);
          // With no account to ask through, the empty result ends the call before a runtime is
          // opened or anything is sent.
          if (accountId === undefined) return {};
          const runtime = await accounts.runtimeFor(accountId);
          const ask = [runtime, provider, id, context, signal, OUTSIDE_TIMEOUT_MS] as const;
          return { accountId, decision: await classifyWithProvider(...ask) };
        },
      }),
    natives: nativeModels(),
    createNative: (row, key) => new JevDecisionModel(row, key),
    keys: new DecisionKeyStore(dataPath(paths.userData, 'decisions', 'keys.json')),
    offerings: () => offeringsOf(accounts),
    changed: () => ground.events.emit('amx:decisions:changed', { ok: true }),
    onNote: (text) => ground.broadcastEvent({ type: 'steerwright_note', text }),
    // The owner is the caller's task id or, where there is no task, its purpose, so what is
    // recorded as taskId can be a word such as "fleet-sort".
    recordUsage: (owner, burn) => usage.record({ taskId: owner, at: ticker.now(), ...burn }),
  });
  return { decisionModels };
}

/** Its vendor tells the address to those who have a key: without it there is nothing to offer. */
function nativeModels(): readonly NativeDecisionRow[] {
  const address = settingFrom(process.env, 'JEV_URL');
  // An empty list makes setKey and removeKey throw for the id, and a saved choice of this model
  // falls through to the person's own models.
  if (!address) return [];
  return [{ id: 'jev', name: 'Jev', vendor: 'Jev', model: 'jev', address, abstainBelow: 0.5 }];
}

/** What the connected accounts list; one that can't be read now lists nothing. */
async function offeringsOf(accounts: AccountVault) {
  // The providers are looked up side by side, and Promise.all keeps the results in the order of
  // DECISION_PROVIDERS.
  const offered = DECISION_PROVIDERS.map(async (provider) => {
    // The first account that is both enabled and connected speaks for its provider; the others
    // aren't consulted.
    const account = accounts.list(provider).find(({ id, enabled }) => enabled && accounts.connectedSync(id));
    // The catch keeps one unreadable account from rejecting the Promise.all below, which would
    // take the lists of the other providers and the whole view with it.
    const runtime = account && (await accounts.runtimeFor(account.id).catch(() => undefined));
    const models = runtime ? decisionModelsOf(runtime, provider).map(({ id, name }) => ({ id, name })) : [];
    return { provider, name: providerOf(provider)?.name ?? provider, models };
  });
  // A provider with no models is dropped here, whether it had no account, an unreadable one or an
  // empty list.
  return (await Promise.all(offered)).filter(({ models }) => models.length > 0);
}
