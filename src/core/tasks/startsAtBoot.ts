import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskEvent } from '../../shared/records/taskEvent.ts';
import { endStartAttempt, returnToQueue } from './returnedStart.ts';
import type { TaskWriter } from './taskWriter.ts';

/**
 * Settles what the last run left under way, and answers the lines that say so: a start that had begun nothing goes
 * back to the queue, and a turn that ran was cut.
 */
export function settleStartsAtBoot(writer: TaskWriter): readonly TaskEvent[] {
  return writer.write(() => {
    for (const id of writer.tasks.execution.startAttemptIds()) {
      if (!isHeldStart(writer, id)) endStartAttempt(writer, id);
    }
    return writer.tasks.listWithStatus('active').flatMap((task) => {
      // Its script has neither a copy nor a conversation, and goes on by itself.
      if (task.shape?.program) return [];
      if (beganNothing(task)) return returnToQueue(writer, task, 'the start did not finish', { feed: true });
      // A turn on another computer may still run: that one tells what became of it.
      if (task.activity === 'running' && task.deviceId === null) {
        writer.patch(task.id, { activity: 'interrupted' });
      }
      return [];
    });
  });
}

/** Work on another computer has no working copy here, and work in place has none at all: a conversation tells. */
function beganNothing(task: TaskRecord): boolean {
  return !task.sessionFile && (task.worktreeDir === '' || task.deviceId !== null);
}

/** The captain pressed Start on an open task, and nobody has begun with it yet. */
function isHeldStart({ tasks }: TaskWriter, id: string): boolean {
  return tasks.get(id)?.status === 'open' && tasks.execution.startAttempt(id)?.phase === 'preparing';
}
