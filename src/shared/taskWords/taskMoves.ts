/*
 * Decides which moves a task allows now, and gives the words of refusal for the others.
 * taskMovesOf asks refusalOf about each entry of TASK_MOVES and turns its answer into an
 * allowance, where undefined means allowed. The lists of words are also the source of the types,
 * so a word added to a list widens its type.
 */
import {
  taskCannotBacklog,
  taskCannotClosed,
  taskCannotDecide,
  taskCannotGoesOn,
  taskCannotNotStarted,
  taskCannotParts,
  taskCannotQueued,
  taskCannotStarted,
  taskCannotWaits,
} from '../i18n/messages.ts';
import type { TaskView } from '../records/taskBoard.ts';

/** The moves that the captain makes with a task, by the words that requests carry. */
export const TASK_MOVES = [
  'start-task',
  'stop-task',
  'continue-task',
  'drop-task',
  'queue-task',
  'unqueue-task',
] as const;
export type TaskMove = (typeof TASK_MOVES)[number];

/** All that the captain asks of a task with one press. */
export const TASK_OPERATIONS = [
  ...TASK_MOVES,
  'start-again',
  'show-card',
  'answer-done',
  'dismiss-question',
  'close-done',
] as const;
export type TaskOperation = (typeof TASK_OPERATIONS)[number];

export type MoveAllowance = { readonly ok: true } | { readonly ok: false; readonly text: string };
export type TaskMoves = Readonly<Record<TaskMove, MoveAllowance>>;

export type TaskMovesInput = Pick<
  TaskView,
  | 'key'
  | 'kind'
  | 'status'
  | 'activity'
  | 'closedReason'
  | 'startPolicy'
  | 'flags'
  | 'waitingCardId'
  | 'startedAt'
  | 'children'
  | 'blockedBy'
> &
  Partial<Pick<TaskView, 'backlogSince'>>;

/** What the captain may do with a task now, and why not. The steerwright's own rows end on their cards and offer nothing. */
export function taskMovesOf(task: TaskMovesInput): TaskMoves | undefined {
  if (task.kind !== 'work') return undefined;
  // Built from the whole list, so the result has an entry for each move and the cast below holds.
  const moves = TASK_MOVES.map((move) => {
    const text = refusalOf(move, task);
    return [move, text === undefined ? { ok: true } : { ok: false, text }] as const;
  });
  return Object.fromEntries(moves) as TaskMoves;
}

/**
 * The first refusal that applies gives the text, so the order of the tests matters. A closed task
 * refuses all moves before the switch is reached.
 */
function refusalOf(move: TaskMove, task: TaskMovesInput): string | undefined {
  const { status, activity, startPolicy, startedAt, children, blockedBy, flags, waitingCardId } = task;
  if (status === 'done' || status === 'dropped') return taskCannotClosed();
  const isOpen = status === 'open';
  switch (move) {
    case 'start-task':
      if (!isOpen || activity === 'starting') return taskCannotStarted();
      // A parent with open parts cannot start itself: 5 parts with 3 closed refuse, 5 with 5
      // closed do not.
      if (children.total > children.closed) return taskCannotParts();
      if (flags.blocked) return taskCannotWaits({ on: blockedBy.join(', ') });
      return undefined;
    case 'stop-task':
      return isOpen ? taskCannotNotStarted() : undefined;
    case 'continue-task':
      if (isOpen) return taskCannotNotStarted();
      // A waiting card comes first: even an interrupted task cannot go on until the card is
      // decided.
      if (waitingCardId !== null) return taskCannotDecide();
      return activity === 'interrupted' || task.backlogSince ? undefined : taskCannotGoesOn();
    case 'drop-task':
      // Goes by startedAt and not by status, so an open task that was once started cannot be
      // dropped.
      return startedAt === null ? undefined : taskCannotStarted();
    case 'queue-task':
      if (!isOpen) return taskCannotStarted();
      return startPolicy === 'when-ready' ? taskCannotQueued() : undefined;
    case 'unqueue-task':
      // An open task is in the backlog by its start policy, a started one by its backlogSince.
      // Either way, a task already there refuses the move.
      if (isOpen) return startPolicy === 'on-request' ? taskCannotBacklog() : undefined;
      return task.backlogSince ? taskCannotBacklog() : undefined;
  }
}
