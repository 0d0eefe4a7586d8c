import { cardMerges } from '../cards/actions.ts';
import type { Card } from '../cards/card.ts';
import { formatDateTime } from '../i18n/language.ts';
import {
  taskWaitChainUntil,
  taskWaitChainUpdate,
  taskWaitChainVia,
  taskWaitDecision,
  taskWaitMerge,
  taskWaitOn,
  taskWaitOnUntil,
  taskWaitOnUpdate,
  taskWaitRecorded,
  taskWaitTimeUnknown,
} from '../i18n/messages.ts';
import type { TaskWait, TaskWaitChain } from '../records/taskWait.ts';
import type { TaskStatusInput, TaskStatusReading } from './taskPresentation.ts';

export interface WaitingTask extends TaskStatusInput {
  readonly waits?: readonly TaskWait[] | undefined;
  readonly waitChain?: TaskWaitChain | undefined;
  /** Its card settles the task with a merge. */
  readonly waitingCardMerges?: boolean;
}

/** The task as a surface that holds these cards tells of it. */
export function presentTask<Task extends WaitingTask>(
  task: Task,
  cards: readonly Pick<Card, 'id' | 'actions'>[],
): Task & WaitingTask {
  const card = cards.find(({ id }) => id === task.waitingCardId);
  return { ...task, waitingCardMerges: cardMerges(card) };
}

export function waitChainWords({ on, end, update, until }: TaskWaitChain, now: number): string {
  if (update) return end === undefined ? taskWaitOnUpdate({ on }) : taskWaitChainUpdate({ on, end });
  if (until !== undefined) {
    const time = waitRecordedTime(until, now);
    return end === undefined ? taskWaitOnUntil({ on, time }) : taskWaitChainUntil({ on, end, time });
  }
  return end === undefined ? taskWaitOn({ on }) : taskWaitChainVia({ on, end });
}

/** A time beside a wait: of today by its hour alone. */
export function waitRecordedTime(time: number, now: number): string {
  const isToday = new Date(time).toDateString() === new Date(now).toDateString();
  return isToday ? formatDateTime(time, { hour: '2-digit', minute: '2-digit' }) : formatDateTime(time);
}

/** What is waited for, with when that began. */
export function recordedWait(words: string, since: number | undefined, now: number): string {
  const time = since === undefined ? taskWaitTimeUnknown() : waitRecordedTime(since, now);
  return taskWaitRecorded({ wait: words, time });
}

/** The reading with the reason that its waits give it: a decision on a card belongs to the status. */
export function taskWaitStatus(
  task: WaitingTask,
  reading: TaskStatusReading,
  now: number,
): TaskStatusReading {
  const decision = task.waits?.find(({ kind }) => kind === 'decision');
  if (decision === undefined) return reading;
  // Without a card the record says above its facts that the work is paused, and why.
  if (task.waitingCardId === null) {
    return task.workPosture?.reason === 'captain' ? { ...reading, reason: '' } : reading;
  }
  const words = task.waitingCardMerges ? taskWaitMerge() : taskWaitDecision();
  return { ...reading, reason: recordedWait(words, decision.since, now) };
}

/** The waits that the record names above its facts: all but the decision that the status tells of. */
export function recordAttentionWaits({ waits = [], waitingCardId }: WaitingTask): readonly TaskWait[] {
  return waitingCardId === null ? waits : waits.filter(({ kind }) => kind !== 'decision');
}
