import type { CardActions } from '../cards/cardActions.ts';
import { MOVE_CARD } from './moveCard.ts';
import type { ProjectChanges } from './projectChanges.ts';
import type { RepoRegistry } from './repoRegistry.ts';

export interface StartedProjects {
  readonly repoRegistry: RepoRegistry;
  readonly projectChanges: ProjectChanges;
  readonly cardActions: Pick<CardActions, 'serves'>;
}

export function startProjects({ repoRegistry, projectChanges, cardActions }: StartedProjects): void {
  cardActions.serves(MOVE_CARD, (card) => projectChanges.cardAgain(card));
  repoRegistry.clearCutOffClones().catch((error: unknown) => {
    console.error('[projects] What is left of a clone could not be deleted:', error);
  });
}
