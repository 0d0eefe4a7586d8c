/*
 * Makes the board that readers see out of the window's board and its cards. The follower that
 * `followBoard` returns remembers in its closure the facts it heard last and the rows it added
 * last. Facts must therefore reach one follower in order, and each listener needs a follower of
 * its own. `asRow` dresses a card up as a task.
 */
import type { Card } from '../../../shared/cards/card.ts';
import { titleOf } from '../../../shared/cards/words.ts';
import { sameValue } from '../../../shared/common/sameValue.ts';
import type { TaskBoard, TaskView } from '../../../shared/records/taskBoard.ts';
import type { ShellState } from '../state/shellStore.ts';
import { cardsAside } from '../state/stack/stack.ts';

export type BoardFacts = Pick<ShellState, 'board' | 'cards' | 'heldBackCardIds'>;

const NOTHING: readonly TaskView[] = [];

/**
 * Tells the board as panels read it, each time that something in it changes. A card that the captain put aside and that no
 * row names stands there as one without a key, or nothing would lead back to it.
 */
export function followBoard(tell: (board: TaskBoard) => void): (facts: BoardFacts) => void {
  let before: BoardFacts = { board: null, cards: [], heldBackCardIds: [] };
  let aside = NOTHING;
  return ({ board, cards, heldBackCardIds }) => {
    const isNewBoard = board !== before.board;
    if (!isNewBoard && cards === before.cards && heldBackCardIds === before.heldBackCardIds) return;
    before = { board, cards, heldBackCardIds };
    // Without a board the set is empty and nothing is told, but `aside` is still brought up to
    // date.
    const named = new Set(board?.tasks.map(({ minimizedCardId }) => minimizedCardId));
    const rows = cardsAside(before)
      .filter(({ id, taskId }) => taskId === undefined && !named.has(id))
      .map(asRow);
    // Rows are made anew each time, so they are compared by value. A card that was merely marked
    // as seen gives equal rows and tells nothing.
    const isNewAside = !sameValue(rows, aside);
    aside = rows;
    if (!board || !(isNewBoard || isNewAside)) return;
    tell(rows.length === 0 ? board : { ...board, tasks: [...board.tasks, ...rows] });
  };
}

/**
 * The prefix keeps row ids apart from card ids: `host:hello` becomes `card:host:hello`, while
 * `minimizedCardId` keeps the bare id.
 */
function asRow(card: Card): TaskView {
  const { id, createdAt } = card;
  return {
    ...{ id: `card:${id}`, key: '', projectId: '', parentId: null, kind: 'decision', title: titleOf(card) },
    ...{ goal: null, priority: 0, status: 'active', activity: null, closedReason: null },
    startPolicy: 'when-ready',
    flags: { blocked: false, held: false, needsYou: true, ready: false },
    ...{ blockedBy: [], blocks: [], children: { total: 0, closed: 0, closedIds: [] } },
    ...{ createdAt, updatedAt: createdAt, startedAt: createdAt, closedAt: null, pinnedAt: null },
    ...{ backlogSince: null, assignee: null, model: null, repo: null, delivery: null, outcomeSummary: null },
    ...{ waitingCardId: id, minimizedCardId: id, executionDeviceId: null },
  };
}
