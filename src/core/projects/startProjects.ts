import type { CardActions } from '../cards/cardActions.ts';
import { MOVE_CARD } from './moveCard.ts';
import type { ProjectChanges } from './projectChanges.ts';

export interface StartedProjects {
  readonly projectChanges: ProjectChanges;
  readonly cardActions: Pick<CardActions, 'serves'>;
}

export function startProjects({ projectChanges, cardActions }: StartedProjects): void {
  cardActions.serves(MOVE_CARD, (card) => projectChanges.cardAgain(card));
}
