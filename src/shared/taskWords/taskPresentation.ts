/*
 * Reads how a task stands into a mark, a word and a reason. taskStatusOf gets the mark from
 * standing, looks up its word, and lets the state of the task's computer replace the reason. In
 * standing the first rule that fits wins, so the order of its tests is the order of importance.
 * The functions work on their input alone and keep nothing between calls.
 */
import {
  taskPartsWork,
  taskPlaceNoNewWork,
  taskPlaceOutOfReach,
  taskPlaceUpdating,
  taskPostureDependency,
  taskReasonBackAgain,
  taskReasonHeld,
  taskReasonOnRequest,
  taskReasonWhenReady,
  taskStatusBacklog,
  taskStatusDone,
  taskStatusDropped,
  taskStatusIdle,
  taskStatusInterrupted,
  taskStatusQueued,
  taskStatusWaiting,
  taskStatusWorking,
} from '../i18n/messages.ts';
import type { TaskView } from '../records/taskBoard.ts';
import type { WorkPosture } from '../records/workPosture.ts';
import { workPostureLabel } from './workPosture.ts';

export const TASK_MARKS = [
  'backlog',
  'queued',
  'working',
  'waiting',
  'idle',
  'interrupted',
  'done',
  'dropped',
] as const;
export type TaskMark = (typeof TASK_MARKS)[number];

type TaskPlaceView = NonNullable<TaskView['place']>;

type Read = 'status' | 'activity' | 'closedReason' | 'startPolicy' | 'flags' | 'waitingCardId' | 'children';

/** What the reading of a task's status needs of its row or its record. */
export type TaskStatusInput = Pick<TaskView, Read> &
  Partial<
    Pick<TaskView, 'kind' | 'workPosture' | 'queueWait' | 'startedAt' | 'backlogSince' | 'answerNoteId'>
  > & {
    /** The crewmate declared that it waits for the captain; that alone is no card. */
    readonly captainWait?: boolean | undefined;
    /** For a parent, the mark that its parts read together. */
    readonly partsStatus?: TaskMark;
    readonly place?: TaskPlaceView | undefined;
  };

export interface TaskStatusReading {
  readonly mark: TaskMark;
  readonly word: string;
  /** The sentence beside the word, or empty. */
  readonly reason: string;
  /** What working work waits for. */
  readonly wait?: 'checks' | 'job' | 'batch';
  readonly outOfReach?: true;
}

/**
 * Holds functions, not texts, so the word is fetched at each reading. The Record type demands an
 * entry for each mark.
 */
const WORDS: Readonly<Record<TaskMark, () => string>> = {
  backlog: taskStatusBacklog,
  queued: taskStatusQueued,
  working: taskStatusWorking,
  waiting: taskStatusWaiting,
  idle: taskStatusIdle,
  interrupted: taskStatusInterrupted,
  done: taskStatusDone,
  dropped: taskStatusDropped,
};

export const STARTED_BACKLOG_REASON = taskReasonBackAgain;

/** How a task stands, as every list, record and summary says it. */
export function taskStatusOf(task: TaskStatusInput): TaskStatusReading {
  const { mark, reason = '', wait } = standing(task);
  // The place is spread last so that its reason replaces the one from standing; the mark, word and
  // wait stay. A working task on a computer being updated reads "Working · Studio is updating".
  return { mark, word: WORDS[mark](), reason, ...(wait && { wait }), ...atPlace(task.place) };
}

/** The reading in one line, such as "Idle · Waiting for checks". */
export function taskStatusLabel({ word, reason }: Pick<TaskStatusReading, 'word' | 'reason'>): string {
  return reason === '' ? word : `${word} · ${reason}`;
}

interface Standing {
  readonly mark: TaskMark;
  readonly reason?: string;
  readonly wait?: TaskStatusReading['wait'];
}

/**
 * Closed comes first, then a waiting card, then the rules for an open task. Past those, the task
 * has started, and its posture is weighed against its activity.
 */
function standing(task: TaskStatusInput): Standing {
  const { status, activity, waitingCardId, partsStatus, children, workPosture: posture, queueWait } = task;
  if (status === 'done' || status === 'dropped') return { mark: status };
  if (waitingCardId !== null) return { mark: 'waiting' };
  if (status === 'open') {
    if (activity === 'starting') return { mark: 'working' };
    // The parts speak for an open parent. The count of parts is the reason where they work;
    // otherwise the line of the queue is, if there is one.
    if (partsStatus && children.total > 0) {
      const reason = partsStatus === 'working' ? partsWork(task) : queueWait?.line;
      return { mark: partsStatus, ...(reason !== undefined && { reason }) };
    }
    return { mark: task.startPolicy === 'on-request' ? 'backlog' : 'queued', reason: whyOpen(task) };
  }
  // Must precede the test for interruption: a background job may go on after the activity was
  // interrupted, and the task then reads as working.
  if (posture?.state === 'active') return active(posture);
  if (activity === 'interrupted') return { mark: 'interrupted' };
  if (task.backlogSince) return { mark: 'backlog', reason: STARTED_BACKLOG_REASON() };
  // A posture that is not active reads as idle even while the activity says running. The
  // interruption and the backlog were ruled out above.
  if (posture) return { mark: 'idle', reason: workPostureLabel(posture) };
  // Without a posture, just 'idle' reads as idle; other activities, and null, count as working.
  return { mark: activity === 'idle' ? 'idle' : 'working' };
}

function active(posture: WorkPosture): Standing {
  const { reason, batch } = posture;
  // A batch matters while checks are the reason: it turns the wait from 'checks' into 'batch'.
  // Reasons other than checks and job set no wait.
  const wait = reason === 'checks' ? (batch ? 'batch' : 'checks') : reason === 'job' ? 'job' : undefined;
  const words = reason === 'turn' ? '' : workPostureLabel(posture);
  return { mark: 'working', reason: words, ...(wait && { wait }) };
}

/**
 * What keeps the task from starting comes before who does its work: a held parent with three parts
 * reads "Held", not that its parts do the work.
 */
function whyOpen(task: TaskStatusInput): string {
  const { flags, children, startPolicy } = task;
  if (flags.blocked) return taskPostureDependency();
  if (flags.held) return taskReasonHeld();
  if (children.total > 0) return partsWork(task);
  return startPolicy === 'on-request' ? taskReasonOnRequest() : taskReasonWhenReady();
}

/**
 * Counts closed parts too, so 3 parts with 1 closed still read as 3.
 */
function partsWork({ children }: Pick<TaskView, 'children'>): string {
  return taskPartsWork({ count: children.total });
}

/** A computer that is updated or away says more than the work on it. */
function atPlace(place: TaskPlaceView | undefined): Partial<TaskStatusReading> {
  if (place === undefined) return {};
  const computer = place.name;
  // Updating hides being out of reach, and then outOfReach is not set either.
  if (place.updating) return { reason: taskPlaceUpdating({ computer }) };
  if (place.reach === 'out-of-reach') return { reason: taskPlaceOutOfReach({ computer }), outOfReach: true };
  return place.noNewWork ? { reason: taskPlaceNoNewWork({ computer }) } : {};
}
