/*
 * Turns a tile dropped on a lane, or a choice in a tile's menu, into a question to confirm or a
 * sentence that says why nothing will happen. A drop passes the lane rules first and then the
 * task's own allowances from taskMovesOf, which also decide what the menu offers. Both ways lead
 * to one question builder, which for a drop also works out the parts and waiting tasks it touches.
 * Nothing here runs a move or keeps state: useBoardMoves holds the question and passes the
 * operation and its review to tasks.run.
 */
import {
  formatList,
  nowPanelBoardAsksContinue,
  nowPanelBoardAsksDrop,
  nowPanelBoardAsksDropParts,
  nowPanelBoardAsksDropWaiters,
  nowPanelBoardAsksPause,
  nowPanelBoardAsksQueue,
  nowPanelBoardAsksStart,
  nowPanelBoardAsksUnqueue,
  nowPanelBoardCannot,
  nowPanelBoardContinued,
  nowPanelBoardDragCancelled,
  nowPanelBoardDragStarted,
  nowPanelBoardDropped,
  nowPanelBoardKeepsCard,
  nowPanelBoardKeepsEarlier,
  nowPanelBoardKeepsEnded,
  nowPanelBoardKeepsWaiting,
  nowPanelBoardMenuBacklog,
  nowPanelBoardMenuContinue,
  nowPanelBoardMenuDrop,
  nowPanelBoardMenuQueue,
  nowPanelBoardMenuStart,
  nowPanelBoardQueued,
  nowPanelBoardStarted,
  nowPanelBoardStays,
  nowPanelBoardUnqueued,
  type PanelActionInput,
  type ReadResult,
  taskMovesOf,
} from '@ambrovex/contracts';
import { nameOf, type PanelTaskRow } from '../../taskBoard.ts';
import type { BoardLane } from './boardLanes.ts';
import { LANE_NAMES } from './boardViews.ts';

/**
 * Taken from the action's input, so the tables keyed by it below stop compiling when the contract
 * gains a move they lack.
 */
export type TaskMove = PanelActionInput<'tasks.run'>['move'];

/** What a drop takes along and touches, by id, as the captain was told of it. */
export type DropReview = NonNullable<PanelActionInput<'tasks.run'>['review']>;

/** A move that would be asked, or why there is none. */
export type BoardMove =
  | { readonly kind: 'ask'; readonly op: TaskMove; readonly sentence: string; readonly review?: DropReview }
  | { readonly kind: 'refused' | 'said'; readonly text: string };

/** What the rest of the board has to say about a move. */
export interface MoveContext {
  readonly tasks: readonly PanelTaskRow[];
  readonly links: readonly ReadResult<'tasks.board'>['links'][number][];
}

/** What the live line says of every drag. */
export const BOARD_SAID = {
  dragStarted: nowPanelBoardDragStarted,
  dragCancelled: nowPanelBoardDragCancelled,
} as const;

/** What dropping a tile on a lane would do. */
export function boardMoveOf(
  task: PanelTaskRow,
  from: BoardLane,
  over: BoardLane,
  context: MoveContext,
): BoardMove {
  const key = nameOf(task);
  const cannot = (reason: string): BoardMove => ({
    kind: 'refused',
    text: nowPanelBoardCannot({ task: key, reason }),
  });
  // Comes before the lane rules, so a tile let go over its own landed lane is told that it stays,
  // not that it is refused.
  if (over === from)
    return { kind: 'said', text: nowPanelBoardStays({ task: key, lane: LANE_NAMES[over]() }) };
  // These lanes take no tile from elsewhere. Returning here also narrows the target to the four
  // keys of ops below, so a new lane needs a case here or an entry there.
  switch (over) {
    case 'waiting':
      return cannot(nowPanelBoardKeepsWaiting());
    case 'landed':
      return cannot(nowPanelBoardKeepsEnded());
    case 'earlier':
      return cannot(nowPanelBoardKeepsEarlier());
  }
  if (from === 'waiting' && over !== 'dropped') return cannot(nowPanelBoardKeepsCard());
  // Every status but open counts as begun: an active task let go on the dropped lane becomes
  // stop-task, an open one drop-task.
  const begun = task.status !== 'open';
  const ops = {
    backlog: 'unqueue-task',
    queued: 'queue-task',
    working: begun ? 'continue-task' : 'start-task',
    dropped: begun ? 'stop-task' : 'drop-task',
  } as const;
  const op = ops[over];
  // No allowance at all gets the general reason, while one that isn't ok brings its own text.
  const allowance = taskMovesOf(task)?.[op];
  if (!allowance) return cannot(nowPanelBoardKeepsCard());
  return allowance.ok ? askOf(task, op, context) : cannot(allowance.text);
}

export interface MenuMove {
  readonly op: TaskMove;
  readonly label: string;
}

/** The moves that a tile's menu offers: those that the task can make now. */
export function menuMovesOf(task: PanelTaskRow, lane: BoardLane): readonly MenuMove[] {
  const moves = taskMovesOf(task);
  if (!moves) return [];
  // The order here is the order in the menu. A waiting tile gets only the two ways to drop it, as
  // with dragging.
  const offered: readonly TaskMove[] =
    lane === 'waiting'
      ? ['drop-task', 'stop-task']
      : ['start-task', 'continue-task', 'queue-task', 'unqueue-task', 'drop-task', 'stop-task'];
  const open = offered.filter((op) => moves[op].ok);
  // Work that never started is dropped in another way than work that has, and only one of them is meant.
  return open
    .filter((op) => op !== 'stop-task' || !open.includes('drop-task'))
    .map((op) => ({ op, label: MENU_LABELS[op]() }));
}

/** The question that a move asks on its tile. */
export function askOf(
  task: PanelTaskRow,
  op: TaskMove,
  context: MoveContext,
): Extract<BoardMove, { kind: 'ask' }> {
  const asked = { task: task.key };
  if (op !== 'drop-task' && op !== 'stop-task') {
    // The operation stays unqueue-task; only the wording changes for an active task.
    const pauses = op === 'unqueue-task' && task.status === 'active';
    return { kind: 'ask', op, sentence: pauses ? nowPanelBoardAsksPause(asked) : ASKS[op](asked) };
  }
  const { parts, waiting } = dropEffects(task, context);
  // Underway counts the task itself, which parts leaves out: an active A with an open part B and
  // an active part C gives parts B and C, underway A and C.
  const review = {
    parts: parts.map(({ id }) => id),
    waiting: waiting.map(({ id }) => id),
    underway: [task, ...parts].filter(({ status }) => status === 'active').map(({ id }) => id),
  };
  return { kind: 'ask', op, sentence: dropSentence(task, parts, waiting), review };
}

/** The live line after a confirmed move. */
export function boardDoneText(key: string, op: TaskMove): string {
  return DONE[op]({ task: key });
}

const MENU_LABELS: Readonly<Record<TaskMove, () => string>> = {
  'start-task': nowPanelBoardMenuStart,
  'continue-task': nowPanelBoardMenuContinue,
  'queue-task': nowPanelBoardMenuQueue,
  'unqueue-task': nowPanelBoardMenuBacklog,
  'drop-task': nowPanelBoardMenuDrop,
  'stop-task': nowPanelBoardMenuDrop,
};

/**
 * Has no entry for the two drops, because askOf narrows them away before it looks here.
 */
const ASKS = {
  'start-task': nowPanelBoardAsksStart,
  'continue-task': nowPanelBoardAsksContinue,
  'queue-task': nowPanelBoardAsksQueue,
  'unqueue-task': nowPanelBoardAsksUnqueue,
} as const;

const DONE: Readonly<Record<TaskMove, (about: { readonly task: string }) => string>> = {
  'start-task': nowPanelBoardStarted,
  'continue-task': nowPanelBoardContinued,
  'queue-task': nowPanelBoardQueued,
  'unqueue-task': nowPanelBoardUnqueued,
  'drop-task': nowPanelBoardDropped,
  'stop-task': nowPanelBoardDropped,
};

function dropSentence(
  { key }: PanelTaskRow,
  parts: readonly PanelTaskRow[],
  waiting: readonly PanelTaskRow[],
): string {
  const named = (tasks: readonly PanelTaskRow[]) => formatList(tasks.map((task) => task.key));
  const asks =
    parts.length > 0
      ? nowPanelBoardAsksDropParts({ task: key, parts: named(parts) })
      : nowPanelBoardAsksDrop({ task: key });
  return waiting.length > 0 ? `${asks} ${nowPanelBoardAsksDropWaiters({ waiters: named(waiting) })}` : asks;
}

/** The open parts below a task, and the live work outside of them that waits for it. */
function dropEffects(
  task: PanelTaskRow,
  { tasks, links }: MoveContext,
): { readonly parts: readonly PanelTaskRow[]; readonly waiting: readonly PanelTaskRow[] } {
  const live = tasks.filter(({ status }) => status === 'open' || status === 'active');
  // Walks down through live tasks only, each part followed by its own parts, so an open task below
  // an ended one isn't reached. It ends only if parent links form no loop.
  const below = (id: string): readonly PanelTaskRow[] =>
    live.filter(({ parentId }) => parentId === id).flatMap((part) => [part, ...below(part.id)]);
  const parts = below(task.id);
  // In a blocks link, fromId is the task waited for and toId the one that waits. Only links from
  // the dropped task itself count, not those from its parts.
  const waiters = new Set(
    links.flatMap(({ fromId, toId, type }) => (type === 'blocks' && fromId === task.id ? [toId] : [])),
  );
  return { parts, waiting: live.filter((each) => waiters.has(each.id) && !parts.includes(each)) };
}
