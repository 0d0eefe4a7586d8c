/*
 * Wires the project services together once at start, registering callbacks and returning without
 * awaiting the work they begin. Answers to the two kinds of cards go back to the service behind
 * each, and a repo reported by the registry is handed on to be followed. A sign-in to a code host
 * lifts the gates of waiting tasks and follows that host's repos, while a change of its health may
 * also send a note.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardActions } from '../cards/cardActions.ts';
import { forgeHealthNote } from '../forge/healthNote.ts';
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import { liftSignInGates } from '../tasks/signInGate.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { FORK_CARD } from './forkCard.ts';
import type { ForkDestinations } from './forkDestinations.ts';
import { MOVE_CARD } from './moveCard.ts';
import type { ProjectChanges } from './projectChanges.ts';
import type { ProjectContributions } from './projectContributions.ts';
import type { RepoRegistry } from './repoRegistry.ts';

export interface StartedProjects {
  readonly repoRegistry: RepoRegistry;
  readonly projectChanges: ProjectChanges;
  readonly projectContributions: ProjectContributions;
  readonly forkDestinations: Pick<ForkDestinations, 'watch'>;
  readonly cardActions: Pick<CardActions, 'serves'>;
  readonly tasks: TaskService;
  readonly forgeSignIns: ForgeSignIns;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

export function startProjects(started: StartedProjects): void {
  const { repoRegistry, projectChanges, projectContributions, cardActions } = started;
  cardActions.serves(MOVE_CARD, (card) => projectChanges.cardAgain(card));
  cardActions.serves(FORK_CARD, (card) => projectContributions.cardAgain(card));
  started.forkDestinations.watch();
  repoRegistry.followAddresses((repoId) => void projectContributions.follow(repoId));
  // Runs on after the start has returned; a rejection is logged here, so it doesn't become an
  // unhandled one.
  repoRegistry.clearCutOffClones().catch((error: unknown) => {
    console.error('[projects] What is left of a clone could not be deleted:', error);
  });
  followSignIns(started);
}

/** What the projects and their tasks do when a sign-in to a code host changes. */
function followSignIns(started: StartedProjects): void {
  const { repoRegistry, projectContributions, forgeSignIns, tasks, broadcastEvent } = started;
  // Read anew at each call, so repos added after the start count too. One without a host matches
  // no name.
  const reposOn = (name: string) => repoRegistry.list().filter(({ host }) => host?.name === name);
  forgeSignIns.onSignedIn((host) => {
    repoRegistry.knowHost(host);
    liftSignInGates(tasks, host);
    for (const { id } of reposOn(host)) void projectContributions.follow(id);
  });
  forgeSignIns.onHealthChange((change) => {
    if (change.to === 'ok') liftSignInGates(tasks, change.host);
    // A project counts once however many repos it has there: repos of projects p, p and q give a
    // size of 2.
    const there = new Set(reposOn(change.host).map(({ projectId }) => projectId));
    const text = forgeHealthNote(change, there.size);
    if (text !== undefined) broadcastEvent({ type: 'steerwright_note', text });
  });
}
