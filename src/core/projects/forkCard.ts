import { DECLINE_ACTION_ID } from '../../shared/cards/actions.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';
import type { ContributionRoute } from '../../shared/records/repo.ts';
import type { ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import { digestOf } from '../common/digest.ts';

/** How the ids of these cards begin; the rest names the repository and the route that the card was offered for. */
export const FORK_CARD = 'card-project-fork-';

export const MAKE_FORK_ACTION_ID = 'make-fork';

/** What the captain agrees to. Whether a fork was asked for before is no part of it: a second click may follow that. */
export function stampOf({ project, fork, destination }: ContributionRoute): string {
  return digestOf({ project, fork, destination });
}

export function forkCardId(repoId: string, stamp: string): string {
  return `${FORK_CARD}${repoId}.${stamp}`;
}

/** The repository and the stamp that a card's id names. */
export function offerOf(cardId: string): { readonly repoId: string; readonly stamp: string } {
  const at = cardId.lastIndexOf('.');
  return { repoId: cardId.slice(FORK_CARD.length, at), stamp: cardId.slice(at + 1) };
}

/** Asks the captain for the fork through which the crew's work reaches a project that they can't push to. */
export function forkCard(
  repoId: string,
  route: ContributionRoute,
  place: string,
  makeFork: ClickOwner,
): HostCard {
  const project = route.project.fullName;
  return {
    id: forkCardId(repoId, stampOf(route)),
    title: said('projectsForkTitle', { project }),
    meta: '',
    body: saidMark(said('projectsForkWords', { project, place }), 'p'),
    actions: forkActions(makeFork),
  };
}

export function forkActions(makeFork: ClickOwner): HostCard['actions'] {
  return [
    { id: MAKE_FORK_ACTION_ID, label: said('projectsForkMake'), default: true, press: makeFork },
    { id: DECLINE_ACTION_ID, label: said('projectsForkNotNow'), press: () => ({}) },
  ];
}
