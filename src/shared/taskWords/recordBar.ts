/*
 * Decides which buttons a task's record offers: one that ends the task and one that moves it on.
 * Closed tasks, decisions and operations are settled first; for the rest the end button follows
 * from whether work has started, and the next button from a ranked list of conditions. Whether
 * begun work may be closed as done is a separate question with its own test.
 */
import {
  taskBarContinue,
  taskBarDecline,
  taskBarDone,
  taskBarDrop,
  taskBarShowCard,
  taskBarStart,
  taskBarStartAgain,
  taskBarTryAgain,
} from '../i18n/messages.ts';
import type { TaskView } from '../records/taskBoard.ts';

/**
 * Dropping and stopping share a label but stay separate keys, so a caller can still tell unstarted
 * work from begun work.
 */
export const RECORD_END_LABELS = {
  'drop-task': taskBarDrop,
  'stop-task': taskBarDrop,
  'dismiss-question': taskBarDecline,
} as const;

export const RECORD_NEXT_LABELS = {
  start: taskBarStart,
  'start-again': taskBarStartAgain,
  'show-card': taskBarShowCard,
  continue: taskBarContinue,
  'try-again': taskBarTryAgain,
  'answer-done': taskBarDone,
} as const;

/** The buttons at the foot of a task's record. */
export interface RecordBar {
  readonly end: keyof typeof RECORD_END_LABELS | undefined;
  readonly next: keyof typeof RECORD_NEXT_LABELS | undefined;
  /** Start is there and can't be pressed yet. */
  readonly blocked: boolean;
}

export type BarredTask = Pick<
  TaskView,
  'kind' | 'status' | 'activity' | 'startPolicy' | 'flags' | 'waitingCardId' | 'children' | 'startedAt'
> &
  Partial<Pick<TaskView, 'answerNoteId' | 'backlogSince'>> & {
    readonly captainWait?: boolean | undefined;
    /** The key of the task that took the place of a dropped one. */
    readonly replacedBy?: string | null | undefined;
    /** Why the last start did not begin. */
    readonly startNotice?: { readonly reason: string } | null | undefined;
  };

/** Whether the captain is offered to close begun work as done. What it holds is read once they press. */
export function mayCloseAsDone(task: BarredTask & Partial<Pick<TaskView, 'workPosture'>>): boolean {
  // A task without parts passes the children test, as 0 equals 0. A missing workPosture counts as
  // at rest.
  const { kind, status, activity, flags, waitingCardId, children, workPosture } = task;
  const isAtRest = activity !== 'running' && activity !== 'starting' && workPosture?.state !== 'active';
  const isFree = !flags.blocked && !flags.held && !flags.needsYou && children.closed === children.total;
  const isAsked = waitingCardId !== null || task.answerNoteId !== undefined || task.captainWait === true;
  return kind === 'work' && status === 'active' && isAtRest && isFree && !isAsked;
}

const NOTHING = { next: undefined, blocked: false } as const;

/**
 * Undefined means no bar at all, whereas a bar whose end and next are both undefined is still
 * returned for operations and for decisions without a card.
 */
export function recordBarOf(task: BarredTask): RecordBar | undefined {
  const { kind, status, waitingCardId, children, startedAt, replacedBy } = task;
  if (status === 'done') return undefined;
  if (status === 'dropped') {
    // Starting again is offered only for plain work that has no parts and no successor.
    if (replacedBy || children.total > 0 || kind !== 'work') return undefined;
    return { end: undefined, next: 'start-again', blocked: false };
  }
  if (kind === 'decision' && waitingCardId !== null) {
    return { end: 'dismiss-question', next: 'show-card', blocked: false };
  }
  if (kind === 'operation' || kind === 'decision') return { end: undefined, ...NOTHING };
  const isBackInQueue = status === 'open' && startedAt !== null;
  // For example, open with startedAt null gives drop-task, open with a start time gives no end
  // button, and active with a start time gives stop-task.
  const end = startedAt === null ? 'drop-task' : isBackInQueue ? undefined : 'stop-task';
  return { end, ...nextOf(task) };
}

/**
 * Expects a task that is neither done nor dropped, since recordBarOf returns early for those. The
 * order is the ranking: a waiting card comes before everything else, even on a task with parts.
 */
function nextOf(task: BarredTask): Pick<RecordBar, 'next' | 'blocked'> {
  const { status, activity, startPolicy, flags, waitingCardId, children, startNotice } = task;
  if (waitingCardId !== null) return { next: 'show-card', blocked: false };
  if (children.total > 0) return NOTHING;
  if (status === 'open') {
    if (activity === 'starting') return NOTHING;
    // Tested before startNotice, so a blocked task shows a disabled start instead of an offer to
    // try again.
    if (flags.blocked) return { next: 'start', blocked: true };
    if (startNotice) return { next: 'try-again', blocked: false };
    // Without on-request there is no button, as such a task is merely queued.
    return startPolicy === 'on-request' ? { next: 'start', blocked: false } : NOTHING;
  }
  if (task.answerNoteId !== undefined) return { next: 'answer-done', blocked: false };
  if (task.backlogSince) return { next: 'continue', blocked: false };
  // Comes before the interrupted check, so an interrupted task that waits for the captain offers
  // no continue; a backlog task has already returned with one.
  if (task.captainWait) return NOTHING;
  return activity === 'interrupted' ? { next: 'continue', blocked: false } : NOTHING;
}
