/*
 * Builds the steerwright's agent from the services it is handed, and returns it with its local
 * seat setting and two readiness checks. One `Flagship` serves the agent's seat, the model list
 * and `canAnswer`, so they judge accounts by the same object. The agent is made before the local
 * seat setting, which hands its choice to the agent; both checks then read that choice back from
 * there.
 */
import { join } from 'node:path';
import { providerServesRole } from '../../../shared/providers.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { AccountReader, QuotaReader } from '../../accounts/accountReader.ts';
import type { Attachments } from '../../attachments.ts';
import { madeOnce } from '../../common/madeOnce.ts';
import type { HostApp } from '../../host.ts';
import type { AppPaths } from '../../paths.ts';
import { createModelRuntime, type ModelRuntime } from '../../pi/modelRuntime.ts';
import { createPiSessionFactory } from '../../pi/sessionFactory.ts';
import { BoundsWatcher } from '../../session/boundsWatcher.ts';
import type { SessionClock } from '../../session/clock.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { UsageStore } from '../../storage/usage/usageStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { SteerwrightAgent, type SteerwrightOptions } from './agent.ts';
import { Flagship } from './seat/flagship.ts';
import { LocalSeatSetting } from './seat/localSeatSetting.ts';
import { warmUpRuntime } from './seat/warmUp.ts';

/**
 * Spread whole into the agent's options, so a field's name here is also the name the agent gets it
 * under.
 */
export interface SteerwrightGround {
  readonly app: Pick<HostApp, 'packaged' | 'ownWindow'>;
  readonly paths: AppPaths;
  readonly clock: SessionClock;
  readonly settings: SettingsStore;
  readonly tasks: TaskService;
  readonly inbox: InboxStore;
  readonly cards: SteerwrightOptions['cards'];
  readonly attachments: Attachments;
  readonly usage: UsageStore;
  readonly accounts: AccountReader<ModelRuntime>;
  readonly quota: QuotaReader;
  readonly emit: (event: ZwEvent) => void;
  /**
   * Not used by name below: like `tasks`, `inbox`, `cards` and `attachments`, it reaches the agent
   * only through the spread.
   */
  readonly accepted: () => void;
}

/** The steerwright with what only this home can give it: its accounts, its runtimes and where their records lie. */
export function createSteerwright(ground: SteerwrightGround) {
  const { app, paths, clock, settings, accounts, quota, usage, emit } = ground;
  const agentDir = join(paths.userData, 'agent-runtime');
  const sessions = createPiSessionFactory({ agentDir, now: clock.now });
  const baseStores = { authPath: join(paths.userData, 'auth', 'auth.json'), modelsPath: paths.modelsPath };
  const flagship = new Flagship({
    vault: accounts,
    settings,
    quota,
    baseRuntime: madeOnce(() => createModelRuntime(baseStores)),
  });
  // The spread stands first, so the fields named after it win over any of the same name.
  const agent = new SteerwrightAgent({
    ...ground,
    now: clock.now,
    recordUsage: (used) => usage.record(used),
    seat: {
      factories: { pi: new BoundsWatcher(clock).factory(sessions) },
      flagship,
      accounts,
      settings,
      // Worked out on each call, so the list follows the accounts as they are then.
      models: () => ({
        models: accounts.availableModels().filter(({ provider }) => flagship.servesSteerwright(provider)),
        // Slots are keyed by provider and id together: provider `p` with id `m` looks up `p/m`,
        // and a model without an assignment gets an empty list.
        levelsOf: ({ provider, id }) => settings.getModelSlots().assignments[`${provider}/${id}`] ?? [],
        percentRemaining: () => undefined,
      }),
      sessionsDir: paths.steerwrightSessionsDir,
      tools: [],
    },
    context: {
      repos: () => new Map(),
      crew: () => new Map(),
      openThreads: () => new Map(),
      quota: () => quota.latest(),
    },
  });
  // Undefined in a packaged app, so callers have to allow for its absence.
  const localSeat = app.packaged
    ? undefined
    : new LocalSeatSetting({
        settings,
        folder: join(paths.userData, 'dev', 'local-orchestrator'),
        seat: (local) => agent.setLocalOrchestrator(local),
        emit,
        warmUp: app.ownWindow ? () => void warmUpRuntime() : undefined,
      });
  // Asked anew each time, because the local orchestrator can be set after this function has
  // returned.
  const isSeated = () => agent.localOrchestrator() !== undefined;
  // The two checks can differ: with no local orchestrator and one enabled account of a fitting
  // provider that the flagship finds ineligible, `hasSeat` is true and `canAnswer` false.
  return {
    agent,
    localSeat,
    /** Whether the steerwright has something to think with, also while that only waits. */
    hasSeat: (): boolean =>
      isSeated() ||
      accounts
        .list()
        .some(({ enabled, providerId }) => enabled && providerServesRole(providerId, 'steerwright')),
    /** Whether it could answer now. */
    canAnswer: (): boolean =>
      agent.steerwrightCannotAnswer() === undefined &&
      (isSeated() || accounts.list().some(({ id }) => flagship.isEligible(id))),
  };
}
