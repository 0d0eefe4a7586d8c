/*
 * Picks the one notice that heads a task's record, or none. The conditions are tried in a fixed
 * order and the first match wins, so a failure or interruption hides a blocker, and a blocker
 * hides a pause. Blocked tasks get their title from the recorded waits, with the time they began
 * where that is clear.
 */
import {
  taskAttentionBlockedHow,
  taskAttentionDropped,
  taskAttentionDroppedHow,
  taskAttentionFailed,
  taskAttentionInterrupted,
  taskAttentionNoReason,
  taskAttentionPaused,
  taskWaitOn,
} from '../i18n/messages.ts';
import type { TaskView } from '../records/taskBoard.ts';
import { recordAttentionWaits, recordedWait, type WaitingTask, waitChainWords } from './taskWaits.ts';

/** What a task's record says first, when something keeps it from going on. */
export interface RecordAttention {
  readonly title: string;
  readonly guidance: string;
  readonly urgent: boolean;
  readonly danger: boolean;
}

export interface AttendedTask extends WaitingTask, Pick<TaskView, 'blockedBy' | 'outcomeSummary'> {
  /** What went wrong, in plain words. */
  readonly problem?: string | null | undefined;
  readonly program?: boolean | undefined;
}

export function recordAttentionOf(task: AttendedTask, now: number): RecordAttention | undefined {
  const { status, activity, closedReason, flags, blockedBy, waitingCardId, captainWait, workPosture } = task;
  const calm = { urgent: false, danger: false };
  const guidance = task.problem ?? '';
  // Has to come before the check for closed tasks, which would otherwise return nothing for a
  // failed one.
  if (status === 'dropped' && closedReason === 'failed') {
    return { title: taskAttentionFailed(), guidance, urgent: false, danger: true };
  }
  if (status === 'done' || status === 'dropped') return undefined;
  const goesOn = workPosture?.state === 'active';
  // An interrupted task whose posture is active, or that has a waiting card, falls through to the
  // calmer checks below.
  if (activity === 'interrupted' && !goesOn && waitingCardId === null) {
    return { title: taskAttentionInterrupted(), guidance, urgent: true, danger: true };
  }
  const [blocker] = blockedBy;
  if (blocker !== undefined) {
    return { title: blockedWords(task, blocker, now), guidance: taskAttentionBlockedHow(), ...calm };
  }
  // Stands after the blocker check, so a task with both a blocker and a waiting card still shows
  // the blocker.
  if (waitingCardId !== null || (goesOn && workPosture.reason === 'checks')) return undefined;
  // Reached only when blockedBy is empty: the flag is still set, but there is no blocker left to
  // name.
  if (flags.blocked) return { title: taskAttentionDropped(), guidance: taskAttentionDroppedHow(), ...calm };
  if (!flags.held && !captainWait) return undefined;
  return { title: taskAttentionPaused(), guidance: task.outcomeSummary ?? taskAttentionNoReason(), ...calm };
}

function blockedWords(task: AttendedTask, blocker: string, now: number): string {
  const [wait, ...others] = recordAttentionWaits(task);
  const { waitChain } = task;
  // With no recorded wait, or several, no single start time fits, so the title names the first
  // blocker without one.
  if (wait === undefined || others.length > 0) return taskWaitOn({ on: blocker });
  return recordedWait(
    waitChain ? waitChainWords(waitChain, now) : taskWaitOn({ on: blocker }),
    wait.since,
    now,
  );
}
