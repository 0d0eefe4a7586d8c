/*
 * Gives the words for a start under way, from either a recorded start attempt or a 'starting'
 * activity, and undefined where the task shows neither.
 */
import { taskStarting } from '../i18n/messages.ts';
import type { StartAttempt } from '../records/task.ts';
import type { TaskView } from '../records/taskBoard.ts';

export interface RecordStartInput extends Pick<TaskView, 'activity' | 'startedAt'> {
  readonly startAttempt?: StartAttempt | undefined;
}

/** How a start that is under way reads. */
export function recordStartOf({ startAttempt, activity }: RecordStartInput): string | undefined {
  return startAttempt || activity === 'starting' ? taskStarting() : undefined;
}
