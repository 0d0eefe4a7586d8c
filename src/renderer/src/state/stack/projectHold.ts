import type { Card } from '../../../../shared/cards/card.ts';
import type { Layout } from '../../../../shared/records/layout.ts';
import type { BoardProject, TaskBoard } from '../../../../shared/records/taskBoard.ts';
import type { CardHold } from './stack.ts';

export interface Focused {
  readonly layout: Layout;
  readonly board: TaskBoard | null;
}

/** The projects that the window can be focused on. */
export function shownProjects(board: TaskBoard | null): readonly BoardProject[] {
  return board?.projects.filter(({ archived }) => !archived) ?? [];
}

/** The project in focus; none while all of them are, and once the one that was is gone. */
export function focusedProject({ layout, board }: Focused): BoardProject | undefined {
  return shownProjects(board).find(({ id }) => id === layout.focusedProjectId);
}

/**
 * The cards that the project focus keeps off the stack: those of tasks in other projects. A card that was asked for by
 * name is let through for as long as that focus stands.
 */
export function projectHold(state: Focused & CardHold, cards: readonly Card[]): CardHold {
  const focus = focusedProject(state)?.id ?? null;
  if (focus === null) return { heldBackCardIds: [], letThroughCardIds: [], letThroughFocus: null };
  const elsewhere = new Set(
    state.board?.tasks.flatMap(({ id, projectId }) => (projectId === focus ? [] : [id])),
  );
  const others = cards.filter(({ taskId }) => taskId !== undefined && elsewhere.has(taskId));
  const isAskedFor = ({ id }: Card) =>
    state.letThroughFocus === focus && state.letThroughCardIds.includes(id);
  return {
    heldBackCardIds: others.filter((card) => !isAskedFor(card)).map(({ id }) => id),
    letThroughCardIds: others.filter(isAskedFor).map(({ id }) => id),
    letThroughFocus: focus,
  };
}
