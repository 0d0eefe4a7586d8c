/*
 * Builds the four services around the projects and wires them to the stores, forges, cards and
 * inbox they share. They get narrow functions in place of whole services where one call is enough,
 * and one emitter carries the events of all four. What is built only afterwards comes in through
 * `later`, and closing the app reaches the work in progress through one abort signal.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import type { RepoView } from '../../shared/records/repo.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HomeForges } from '../forge/homeForges.ts';
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import type { NamingRule } from '../git/naming.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { ForkDestinations } from './forkDestinations.ts';
import { ProjectChanges } from './projectChanges.ts';
import { ProjectContributions } from './projectContributions.ts';
import { repoLocation } from './repoLocation.ts';
import { type BeforeDelivery, RepoRegistry } from './repoRegistry.ts';

export interface ProjectsGround {
  readonly repos: RepoStore;
  readonly tasks: TaskService;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly cards: Pick<CardService, 'hostCards' | 'snapshot'>;
  readonly forges: Pick<HomeForges, 'forgeAt'>;
  readonly inbox: Pick<InboxStore, 'enqueueWake'>;
  readonly paths: Pick<AppPaths, 'fleetDir' | 'worktreesDir'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly forgeSignIns: Pick<ForgeSignIns, 'freshen' | 'knownHosts'>;
  readonly namingRule: () => NamingRule | null;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/**
 * What the projects need from services that may themselves be built on the projects.
 */
export interface ProjectsAwaits {
  readonly beforeDelivery: BeforeDelivery;
}

/** The captain's projects on this computer. */
export function createProjects(ground: ProjectsGround, later: () => ProjectsAwaits) {
  const {
    repos,
    tasks,
    settings,
    cards,
    forges,
    inbox,
    paths,
    ticker,
    forgeSignIns,
    namingRule,
    broadcastEvent: emit,
    closing,
  } = ground;
  const stopping = new AbortController();
  // The stack undoes in reverse order, so whatever is deferred on it after this call is closed
  // before the signal aborts.
  closing.defer(() => stopping.abort());
  const { signal } = stopping;
  // `now`, `knownHosts` and `freshSignIn` are handed over without their objects, so they have to
  // work without `this`.
  const repoRegistry = new RepoRegistry({
    ...{ repos, tasks, settings, ...paths, emit, namingRule, now: ticker.now, signal },
    // `later` is called at each delivery and not while building, so its services need not exist
    // yet when this function returns.
    beforeDelivery: (...move) => later().beforeDelivery(...move),
    knownHosts: forgeSignIns.knownHosts,
    freshSignIn: forgeSignIns.freshen,
  });
  const projectChanges = new ProjectChanges({
    registry: repoRegistry,
    repos,
    tasks,
    emit,
    raiseCard: (card) => cards.hostCards.raiseHostCard(card),
    tell: (wake) => inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent'),
  });
  // A repository without a location gets that empty answer back and no forge is asked, so callers
  // have to expect none.
  const forgeFor = (repo: RepoView) => {
    const location = repoLocation(repo);
    return location && forges.forgeAt(location);
  };
  const forkDestinations = new ForkDestinations({
    ...{ repos, tasks, forgeFor, emit, signal, worktreesDir: paths.worktreesDir },
    beforeDelivery: (...move) => later().beforeDelivery(...move),
  });
  const projectContributions = new ProjectContributions({
    repos,
    forgeFor,
    worktreesDir: paths.worktreesDir,
    emit,
    // Taken afresh at each call, so that cards closed since are not counted as open.
    openCards: () => cards.snapshot(),
    raiseCard: (card) => cards.hostCards.raiseHostCard(card),
    withdrawCard: (cardId, reason) => cards.hostCards.withdrawHostCard(cardId, reason),
  });
  return { repoRegistry, projectChanges, projectContributions, forkDestinations };
}
