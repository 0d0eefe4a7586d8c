/*
 * Puts the steerwright together from services that the caller already owns, and returns it with
 * the listeners and helpers that the rest of the app attaches to. Much of what the agent gets is a
 * small function over a service, so models, quota, repositories and guidance are read when the
 * agent asks and not when it is built. One `Flagship` is shared: it filters the models the agent
 * is offered and also tells `thinking` which accounts are eligible. The local seat is built after
 * the agent, because it sets its choice on it.
 */
import { listedIds } from '../../shared/modelListing.ts';
import { offeringKey } from '../../shared/modelNames.ts';
import { providerServesRole, takesSavedReset } from '../../shared/providers.ts';
import { STEERWRIGHT_OWNER, type ZwEvent } from '../../shared/records/event.ts';
import type { AccountReader, OfferedModel } from '../accounts/accountReader.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { SavedResets } from '../accounts/savedResets/savedResets.ts';
import type { Attachments } from '../attachments/attachments.ts';
import type { Scheduler } from '../automations/scheduler.ts';
import type { CaptainWords } from '../cards/captainWords.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import { Listeners } from '../common/listeners.ts';
import type { AppPaths } from '../common/paths.ts';
import type { SteerwrightForCrew } from '../crew/crewCore.ts';
import type { ResetWeigher } from '../decisions/savedResets/resetWeigher.ts';
import type { HostApp } from '../host.ts';
import type { ModelRuntime } from '../pi/modelRuntime.ts';
import { allowanceByModel } from '../quota/allowanceByModel.ts';
import type { Quota } from '../quota/quota.ts';
import type { QuotaService } from '../quota/quotaService.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import { sourceLines } from '../selfSource/sourceIdentity.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { OutsideWordsStore } from '../storage/outsideWordsStore.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { UsageStore } from '../storage/usage/usageStore.ts';
import { hearAnswers } from '../tools/hearAnswers.ts';
import { SteerwrightAgent, type SteerwrightOptions, type SteerwrightTurnOutcome } from './agent.ts';
import { crewFacts } from './context/crewFacts.ts';
import { directionFacts } from './context/directionFacts.ts';
import { repoFacts } from './context/repoFacts.ts';
import { type SurfaceSources, surfaceFacts } from './context/surfaces.ts';
import type { ModelChoice } from './seat/defaultModel.ts';
import { Flagship } from './seat/flagship.ts';
import { LocalSeatSetting } from './seat/localSeatSetting.ts';
import { warmUpRuntime } from './seat/warmUp.ts';
import { AppRequests } from './tools/appRequests.ts';
import { buildSteerwrightTools, type ToolOwners } from './tools/buildSteerwrightTools.ts';

/**
 * `appRequests` is left out because `createSteerwright` makes it and adds it to the ground that
 * the tools receive. Members typed as an intersection serve both the agent and its tools, so one
 * object has to satisfy both.
 */
export interface SteerwrightGround extends Omit<ToolOwners, 'appRequests'> {
  readonly host: {
    readonly app: Pick<HostApp, 'packaged' | 'ownWindow' | 'commit'> & ToolOwners['host']['app'];
  };
  readonly paths: AppPaths;
  readonly outsideReads: Pick<OutsideWordsStore, 'noteTold'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly sessions: SteerwrightOptions['seat']['factories'];
  readonly baseRuntime: () => Promise<ModelRuntime>;
  readonly settings: SteerwrightOptions['seat']['settings'];
  readonly supervisor: ToolOwners['supervisor'] & {
    readonly members: Pick<SteerwrightOptions, 'heldStarts'>;
  };
  readonly tasks: SteerwrightOptions['tasks'] & ToolOwners['tasks'];
  readonly inbox: SteerwrightOptions['inbox'] & ToolOwners['inbox'];
  readonly cards: SteerwrightOptions['cards'] & ToolOwners['cards'];
  readonly attachments: Attachments;
  readonly captainWords: Pick<Listeners<[said: CaptainWords]>, 'tell'>;
  readonly usage: Pick<UsageStore, 'record'>;
  readonly accounts: AccountReader<ModelRuntime> & Pick<AccountVault, 'health' | 'usesSavedResets'>;
  readonly savedResets: Pick<SavedResets, 'redeem' | 'setUsedAlone'>;
  readonly resetWeigher: Pick<ResetWeigher, 'spent'>;
  /**
   * A function that returns the lookup, called anew each time the agent asks for its models.
   */
  readonly modelSlots: { readonly levels: () => ModelChoice['levelsOf'] };
  readonly quota: Quota & Pick<QuotaService, 'refreshAfter'>;
  readonly decisions: Pick<DecisionStore, 'recordAccount' | 'recordTurn'> & ToolOwners['decisions'];
  readonly scheduler: ToolOwners['scheduler'] & Pick<Scheduler, 'turnEnded'>;
  readonly repos: Pick<RepoStore, 'list'>;
  readonly runbooks: Pick<Runbooks, 'steerwright'> & ToolOwners['runbooks'];
  readonly panelMounts: SurfaceSources['panelMounts'];
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** The steerwright with what only this home can give it: its accounts, its runtimes and where their records lie. */
export function createSteerwright(ground: SteerwrightGround) {
  const { host, paths, ticker, sessions, baseRuntime, settings, accounts, savedResets, resetWeigher } =
    ground;
  const { modelSlots, quota, decisions, usage, supervisor } = ground;
  const { tasks, repos, inbox, cards, attachments, broadcastEvent: emit } = ground;
  // The `tell` of these listeners is handed to the agent without its object, as are
  // `captainWords.tell` and `ticker.now`, so none of them may depend on `this`.
  const captainTurns = new Listeners<[]>();
  const steerwrightTurns = new Listeners<[outcome: SteerwrightTurnOutcome]>();
  // The tools and the caller get this same instance; a second one would cut the requests made by
  // the tools off from whoever handles them.
  const appRequests = new AppRequests();
  const flagship = new Flagship({
    vault: accounts,
    settings,
    quota,
    baseRuntime,
    now: ticker.now,
  });
  const agent = new SteerwrightAgent({
    tasks,
    inbox,
    cards,
    attachments,
    emit,
    accepted: captainTurns.tell,
    captainWrote: ground.captainWords.tell,
    now: ticker.now,
    // Wrapped in a function so that `record` is still called on `usage`; the other wrapped methods
    // here keep their object in the same way.
    recordUsage: (used) => usage.record(used),
    heldStarts: supervisor.members.heldStarts,
    recordTurn: (decision) => decisions.recordTurn(decision),
    turnEnded: steerwrightTurns.tell,
    // The scheduler's `turnEnded` hangs on the agent's `wakesRead`, with the ids of the rows and
    // cards. It is not the agent's own `turnEnded`, which goes to the `steerwrightTurns`
    // listeners.
    wakesRead: (rowIds, cardIds) => ground.scheduler.turnEnded(rowIds, cardIds),
    tools: hearAnswers(buildSteerwrightTools({ ...ground, appRequests }), (text) =>
      ground.outsideReads.noteTold(STEERWRIGHT_RECIPIENT, text),
    ),
    seat: {
      factories: sessions,
      flagship,
      accounts,
      settings,
      // Worked out afresh on each call, so a change in accounts, levels or quota counts from the
      // next time the agent asks. Models of providers that can't serve the steerwright are dropped
      // before the rest are ordered.
      models: () => ({
        models: listedFirst(
          accounts.availableModels().filter(({ provider }) => flagship.servesSteerwright(provider)),
        ),
        levelsOf: modelSlots.levels(),
        percentRemaining: allowanceByModel(quota.latestModels()),
      }),
      build: sourceLines(ground.host.app),
      guidance: () => ground.runbooks.steerwright(),
      sessionsDir: paths.steerwrightSessionsDir,
      readSignIn: (accountId) => accounts.health(accountId, { fresh: true }),
      // No quota reading yet, no row for the account and no count in its row all come to 0.
      savedResetsOf: (accountId) =>
        quota.latest()?.providers.find((row) => row.accountId === accountId)?.savedResets?.available ?? 0,
      redeemSavedReset: (accountId) => savedResets.redeem(accountId),
      // Two conditions must hold: the account's provider takes saved resets, and the account is
      // not already set to use them.
      offersSavedResets: (accountId) =>
        takesSavedReset(accounts.get(accountId)?.providerId ?? '') && !accounts.usesSavedResets(accountId),
      useSavedResets: (accountId) => savedResets.setUsedAlone(accountId, true),
      savedResetsSpent: (accountId) => resetWeigher.spent(accountId),
      // A read that is under way may be older than the reset that was just used.
      readAllowance: async () => void (await quota.refreshAfter('demand')),
      recordDecision: ({ accountId, reasons }) => {
        // The account may be gone by the time its decision is recorded; the record is then still
        // written, with an empty provider. `STEERWRIGHT_OWNER` stands where a crewmate's decision
        // would have its task id.
        const provider = accounts.get(accountId)?.providerId ?? '';
        decisions.recordAccount({ taskId: STEERWRIGHT_OWNER, provider, accountId, reasons });
      },
    },
    context: {
      repos: () => repoFacts(repos.list(), tasks.projects),
      crew: () => crewFacts(supervisor.members.facts.crewStatus()),
      quota: () => quota.latest(),
      // `ground` is passed whole, since it already has the preferences, extensions and panel
      // mounts that the surfaces are read from.
      surfaces: () => surfaceFacts(ground),
      directions: () => directionFacts(ground.knowledge),
    },
  });
  // A packaged app has no such setting, so users of `localSeat` have to allow for undefined.
  const localSeat = host.app.packaged
    ? undefined
    : new LocalSeatSetting({
        settings,
        folder: dataPath(paths.userData, 'dev', 'local-orchestrator'),
        seat: (local) => agent.setLocalOrchestrator(local),
        emit,
        // Started without being awaited, so whoever asks for the warm-up goes on at once.
        warmUp: () => void warmUpRuntime(),
      });
  // Asks the agent and not `localSeat`, which doesn't exist in a packaged app.
  const isSeated = () => agent.localOrchestrator() !== undefined;
  // `isProvided` is the looser test: an enabled account whose provider serves the role is enough,
  // even when it is not eligible at the moment. `isReady` also needs the agent to report no
  // obstacle. With no local seat and a single enabled account `a`, `isProvided('a')` is false,
  // because that account is left out of the count.
  const thinking = {
    /** Whether the steerwright has something to think with, also while that only waits; or besides one account. */
    isProvided: (besides?: string): boolean =>
      isSeated() ||
      accounts
        .list()
        .some(
          ({ id, enabled, providerId }) =>
            enabled && id !== besides && providerServesRole(providerId, 'steerwright'),
        ),
    /** Whether it could answer now. */
    isReady: (): boolean =>
      agent.steerwrightCannotAnswer() === undefined &&
      (isSeated() || accounts.list().some(({ id }) => flagship.isEligible(id))),
  };
  // Gives the crew two narrow functions in place of the agent itself.
  const steerwrightForCrew: SteerwrightForCrew = {
    steerwrightCannotAnswer: () => agent.steerwrightCannotAnswer(),
    answerSteps: (taskId) => agent.asksEnding.crewmateStep(taskId),
  };
  return {
    steerwright: agent,
    steerwrightForCrew,
    appRequests,
    localSeat,
    thinking,
    /** Told of each message of the captain's once it is accepted. */
    captainTurns,
    /** Told of each turn that is over. */
    steerwrightTurns,
  };
}

/** A model that only stands in its provider's catalog is taken after those that the person sees listed. */
function listedFirst(models: readonly OfferedModel[]): readonly OfferedModel[] {
  const listed = listedIds(models);
  // The sort is stable and works on a copy, so models keep their order within each group. Given A
  // from the catalog alone, then B and C which are listed, the result is B, C, A.
  const place = (model: OfferedModel) => (listed.has(offeringKey(model)) ? 0 : 1);
  return models.toSorted((one, other) => place(one) - place(other));
}
