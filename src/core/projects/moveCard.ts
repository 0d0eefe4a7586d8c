import { DECLINE_ACTION_ID } from '../../shared/cards/actions.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';
import { type RepoMoveTarget, repoMoveTargetSchema } from '../../shared/records/repo.ts';
import { type TaskRecord, titleAndKey } from '../../shared/records/task.ts';
import type { ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';

/** How the ids of these cards begin; the rest holds the move, so that the card also works after a restart. */
export const MOVE_CARD = 'card-project-move-';

/** One repository with its project now and after the move. */
export interface MoveRow {
  readonly repo: string;
  readonly from: string;
  readonly to: string;
  /** The task key of a project of its own, and whether the repository had that project before. */
  readonly own?: { readonly key: string; readonly again: boolean };
}

export interface ProposedMove {
  readonly rows: readonly MoveRow[];
  /** The open tasks that get new keys. */
  readonly along: readonly TaskRecord[];
}

export interface MovePresses {
  readonly apply: ClickOwner;
  readonly decline: ClickOwner;
}

/** Asks the captain for a move that they did not ask for in their own words. */
export function moveCard(
  target: RepoMoveTarget,
  { rows, along }: ProposedMove,
  presses: MovePresses,
): HostCard {
  const repos = rows.map(({ repo }) => repo).join(', ');
  const lines = rows.map(({ repo, from, to, own }) => {
    const ofItsOwn = own && said(own.again ? 'projectsMoveOwnAgain' : 'projectsMoveOwn', { key: own.key });
    return saidMark(said('projectsMoveRow', { repo, from, to: ofItsOwn ?? to }), 'li');
  });
  const tasks =
    along.length === 0
      ? said('projectsMoveNoTasks')
      : said('projectsMoveTasks', { count: along.length, tasks: along.map(titleAndKey).join(', ') });
  return {
    id: MOVE_CARD + Buffer.from(JSON.stringify(target)).toString('base64url'),
    title: said('projectsMoveTitle', { repos }),
    meta: '',
    body: `<ul>${lines.join('')}</ul>${saidMark(tasks, 'p')}`,
    actions: moveActions(presses),
  };
}

export function moveActions({ apply, decline }: MovePresses): HostCard['actions'] {
  return [
    { id: 'apply-move', label: said('projectsMoveApply'), default: true, press: apply },
    { id: DECLINE_ACTION_ID, label: said('projectsMoveNotNow'), press: decline },
  ];
}

/** The move that a card asks for. */
export function moveOfCard(cardId: string): RepoMoveTarget {
  const saved = Buffer.from(cardId.slice(MOVE_CARD.length), 'base64url').toString();
  return repoMoveTargetSchema.parse(JSON.parse(saved));
}
