/*
 * Carries a press on a button of the record to the home and keeps the state that the footer shows
 * meanwhile. `press` starts `run`, which names the operation, waits for `runOperation` and then
 * either stores the refusal or, after some presses, closes the record. `runOperation` turns each
 * outcome into words or undefined, and undefined stands for success throughout.
 */
import { useState } from 'react';
import { taskWaitsCouldNotStart } from '../../../shared/i18n/messages.ts';
import { type DropEffects, dropReviewOf, type TaskDetail } from '../../../shared/records/taskDetail.ts';
import type { TaskOperation } from '../../../shared/taskWords/taskMoves.ts';
import { failureWords } from '../common/failureWords.ts';
import { shellStore } from '../state/shell.ts';
import type { BarPress } from './RecordPaneFooter.tsx';

/**
 * Two presses can share an operation, as 'start' and 'try-again' do, but they stay apart so that
 * `pending` names the button that was pressed.
 */
const OPERATIONS: Readonly<Record<BarPress, TaskOperation>> = {
  start: 'start-task',
  'try-again': 'start-task',
  'start-again': 'start-again',
  continue: 'continue-task',
  'show-card': 'show-card',
  'answer-done': 'answer-done',
  'drop-task': 'drop-task',
  'stop-task': 'stop-task',
  'dismiss-question': 'dismiss-question',
  'close-done': 'close-done',
};
/** After these there is nothing more to decide here. */
const CLOSES_RECORD: readonly BarPress[] = ['start', 'try-again', 'start-again', 'drop-task', 'stop-task'];

export interface TaskOperations {
  /** The press that is on its way. */
  readonly pending: BarPress | undefined;
  /**
   * A refusal of the last press goes before the reason why an open task could not start.
   */
  readonly notice: string | undefined;
  readonly press: (press: BarPress, seen?: DropEffects) => void;
}

/** Runs what the buttons of a task's record ask for, and keeps what the home answers when it refuses. */
export function useTaskOperations(detail: TaskDetail | null | undefined): TaskOperations {
  const [pending, setPending] = useState<BarPress>();
  const [refusal, setRefusal] = useState<string>();
  const run = async (task: TaskDetail, press: BarPress, seen: DropEffects | undefined) => {
    setPending(press);
    // Cleared before the call, so that old words don't stand beside a new attempt.
    setRefusal(undefined);
    const refused = await runOperation(task.id, OPERATIONS[press], seen);
    setPending(undefined);
    setRefusal(refused);
    if (refused === undefined && CLOSES_RECORD.includes(press))
      shellStore.getState().closeTaskRecord(task.id);
  };
  const startNotice = detail?.status === 'open' ? detail.startNotice?.reason : undefined;
  return {
    pending,
    notice:
      refusal ?? (startNotice === undefined ? undefined : taskWaitsCouldNotStart({ reason: startNotice })),
    press: (press, seen) => {
      // A press is ignored before the detail is read and while another is on its way.
      if (detail && pending === undefined) void run(detail, press, seen);
    },
  };
}

/** Answers why it came to nothing, if it did. */
async function runOperation(
  taskId: string,
  operation: TaskOperation,
  seen: DropEffects | undefined,
): Promise<string | undefined> {
  try {
    // Without `seen` the home gets undefined and no review.
    const { ok, text } = await ambrovex.task.run(taskId, operation, seen && dropReviewOf(seen));
    // A refusal without text still needs words, since undefined would count as success and could
    // close the record.
    return ok ? undefined : (text ?? failureWords(undefined));
  } catch (error) {
    // A failed call becomes words too, so `run` goes on to clear `pending` and the buttons work
    // again.
    return failureWords(error);
  }
}
