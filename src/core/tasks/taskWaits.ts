import {
  taskPostureChecks,
  taskPostureJob,
  taskPostureTimedWait,
  taskReasonOnRequest,
  taskWaitDecision,
  taskWaitProvider,
} from '../../shared/i18n/messages.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskWait } from '../../shared/records/taskWait.ts';
import type { WorkPosture } from '../../shared/records/workPosture.ts';
import type { QueueWaitView } from './queueWaitLine.ts';

/** What the owner of the task's posture knows of its waits, read together with that posture. */
export interface TaskWaitFacts {
  /** A background job of the task runs. */
  readonly job?: { readonly since: number } | undefined;
  /** A time that the task set itself will have it go on. */
  readonly timerOwned: boolean;
  /** The provider whose account can't serve the work. */
  readonly hold?: { readonly provider: string; readonly since: number } | undefined;
  /** When the captain was shown the card that asks them. */
  readonly askedAt?: number | undefined;
}

/** A task that holds another one, since they were linked. */
export interface HoldingTask {
  readonly id: string;
  readonly key: string;
  readonly since: number;
}

export interface WaitingRecord {
  readonly posture?: WorkPosture | undefined;
  readonly facts?: TaskWaitFacts | undefined;
  readonly heldBy: readonly HoldingTask[];
  /** What the task waits for while it has not started. */
  readonly queueWait?: QueueWaitView | undefined;
}

/** All that a live task waits for now, each with when that began. None of them promises when it ends. */
export function taskWaits(
  task: TaskRecord,
  { posture, facts, heldBy, queueWait }: WaitingRecord,
): readonly TaskWait[] {
  const { status, gate, delivery, backlogSince, waitingOn } = task;
  if (status !== 'open' && status !== 'active') return [];
  const asksCaptain = gate?.kind === 'captain' || posture?.reason === 'captain';
  const decision = wait('decision', taskWaitDecision(), delivery?.captainWait?.at ?? facts?.askedAt);
  const tasks = heldBy.map(({ id, key, since }) => ({
    ...wait('dependency', key, since),
    id: `dependency:${id}`,
  }));
  if (status === 'open') {
    const isTold = asksCaptain || waitingOn === 'tasks' || queueWait === undefined;
    const queued = isTold ? [] : [wait('start', queueWait.line, queueWait.since)];
    return [...(asksCaptain ? [decision] : []), ...tasks, ...queued];
  }
  const { ciWatch, headSha, checkBack } = delivery ?? {};
  const { job, hold, timerOwned = false } = facts ?? {};
  return [
    asksCaptain && decision,
    ...tasks,
    ciWatch?.head === headSha && ciWatch && wait('checks', taskPostureChecks(), ciWatch.since),
    job && wait('job', taskPostureJob(), job.since),
    timerOwned &&
      wait('timer', checkBack?.waitingFor || gate?.reason || taskPostureTimedWait(), checkBack?.at),
    hold && wait('access', taskWaitProvider({ provider: hold.provider }), hold.since),
    backlogSince !== null && wait('start', taskReasonOnRequest(), backlogSince),
  ].filter((one) => typeof one === 'object');
}

function wait(kind: string, label: string, since: number | undefined): TaskWait {
  return { id: kind, kind, label, ...(since !== undefined && { since }) };
}
