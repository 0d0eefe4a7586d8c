import type { ZwEvent } from '../../shared/records/event.ts';
import { syncCaptainGate } from '../cards/captainGate.ts';
import type { CardActions } from '../cards/cardActions.ts';
import type { CardService } from '../cards/cardService.ts';
import { signedInToHost } from '../fanOuts.ts';
import { forgeHealthNote } from '../forge/healthNote.ts';
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import { liftSignInGates } from '../tasks/signInGate.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { MOVE_CARD } from './moveCard.ts';
import type { ProjectChanges } from './projectChanges.ts';
import type { RepoRegistry } from './repoRegistry.ts';

export interface StartedProjects {
  readonly repoRegistry: RepoRegistry;
  readonly projectChanges: ProjectChanges;
  readonly cardActions: Pick<CardActions, 'serves'>;
  readonly cards: Pick<CardService, 'snapshot'>;
  readonly tasks: TaskService;
  readonly forgeSignIns: ForgeSignIns;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

export function startProjects(started: StartedProjects): void {
  const { repoRegistry, projectChanges, cardActions } = started;
  cardActions.serves(MOVE_CARD, (card) => projectChanges.cardAgain(card));
  repoRegistry.clearCutOffClones().catch((error: unknown) => {
    console.error('[projects] What is left of a clone could not be deleted:', error);
  });
  followSignIns(started);
}

/** What the projects and their tasks do when a sign-in to a code host changes. */
function followSignIns({ repoRegistry, forgeSignIns, tasks, cards, broadcastEvent }: StartedProjects): void {
  const serves = (host: string) =>
    signedInToHost(host, {
      liftSignInGates: (one) => liftSignInGates(tasks, one),
      syncCaptainGate: (taskId) => syncCaptainGate(tasks, cards.snapshot(), taskId),
    });
  forgeSignIns.onSignedIn((host) => {
    repoRegistry.knowHost(host);
    serves(host);
  });
  forgeSignIns.onHealthChange((change) => {
    if (change.to === 'ok') serves(change.host);
    const there = repoRegistry.list().filter(({ host }) => host?.name === change.host);
    const text = forgeHealthNote(change, new Set(there.map(({ projectId }) => projectId)).size);
    if (text !== undefined) broadcastEvent({ type: 'steerwright_note', text });
  });
}
