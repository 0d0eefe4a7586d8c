/*
 * Wires the automations together from services that are handed in. GitHub and the integrations
 * become one EventSources, which the scheduler and the holds share, and the holds and the run
 * notes both work on that one scheduler. Each part is built from those before it, so the order of
 * construction matters. The small functions passed along read the services when they are called,
 * not while this is being set up.
 */
import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { AppPaths } from '../common/paths.ts';
import { singleFlight } from '../common/singleFlight.ts';
import type { Decisions } from '../decisions/decision.ts';
import type { CoreEventBus } from '../events.ts';
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import type { IntegrationsService } from '../integrations/integrationsService.ts';
import type { GithubGatewayService } from '../outside/githubGatewayService.ts';
import { repoLocation } from '../projects/repoLocation.ts';
import type { SettleServiceHost } from '../settling/settleServiceHost.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { ScheduleStore } from '../storage/schedules/scheduleStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { createEventScreen } from './eventScreen.ts';
import { EventSources } from './eventSources.ts';
import { githubEvents } from './githubEvents.ts';
import { holdEvents } from './holdEvents.ts';
import { integrationEvents } from './integrationEvents.ts';
import { RunNotes } from './runNotes.ts';
import { Scheduler, type SchedulerOptions } from './scheduler.ts';

/**
 * Where a service is narrowed with Pick, the named methods are all that a caller has to supply.
 */
export interface AutomationsGround {
  readonly db: AppDatabase;
  readonly paths: AppPaths;
  readonly schedules: ScheduleStore;
  readonly inbox: InboxStore;
  readonly outsideReads: SchedulerOptions['outsideReads'];
  readonly tasks: TaskService;
  readonly ticker: SessionClock;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly forgeSignIns: Pick<ForgeSignIns, 'stateOf'>;
  readonly codeHostGateway: Pick<GithubGatewayService, 'readForLook'>;
  readonly settling: Pick<SettleServiceHost, 'repoOf'>;
  readonly integrations: Pick<IntegrationsService, 'look' | 'telling'>;
  readonly decisionModels: Decisions;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** The captain's rules, which wake the steerwright by time or on what happens outside. */
export function createAutomations(ground: AutomationsGround) {
  const { db, paths, schedules, inbox, tasks, ticker, events, forgeSignIns, codeHostGateway, settling } =
    ground;
  const github = githubEvents({
    // Asked anew at each call, so a later sign-in or sign-out counts without building this again.
    // Every state other than 'none' counts as connected.
    isConnected: () => forgeSignIns.stateOf(GITHUB_COM) !== 'none',
    // Rules that look at one project at the same time read its runs once.
    read: singleFlight((path) => codeHostGateway.readForLook(path)),
    locationOf(task) {
      // A task without a repo has no location: the missing value is passed on, and repoLocation
      // isn't called.
      const repo = settling.repoOf(task);
      return repo && repoLocation(repo);
    },
  });
  // The integrations come as a function because EventSources calls it at each lookup, so one that
  // is connected later is found too. An integration with the same id as `github` is left out in
  // favour of it.
  const eventSources = new EventSources([github], () => integrationEvents(ground.integrations));
  const scheduler = new Scheduler({
    ...{ db, schedules, inbox, ticker, sources: eventSources },
    screen: createEventScreen(ground.decisionModels),
    broadcastEvent: ground.broadcastEvent,
    outsideReads: ground.outsideReads,
    // Says that something changed, but not which rule.
    changed: () => events.emit('amx:automation:changed', { ok: true }),
    // A project with the key AB and the name Site becomes `AB "Site"`. An id that no project has
    // gives undefined, not a half-filled name.
    projectNamed(projectId) {
      const project = tasks.projects.get(projectId);
      return project && `${project.key} "${project.name}"`;
    },
  });
  return {
    eventSources,
    scheduler,
    holdEvents: holdEvents(scheduler, eventSources),
    runNotes: new RunNotes({ paths, scheduler, tasks }),
  };
}
