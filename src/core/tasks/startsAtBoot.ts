import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskEvent } from '../../shared/records/taskEvent.ts';
import type { TaskWriter } from './taskWriter.ts';

/**
 * Settles what the last run left under way, and answers the lines that say so: a start that had begun nothing goes
 * back to the queue, and a turn that ran was cut.
 */
export function settleStartsAtBoot(writer: TaskWriter): readonly TaskEvent[] {
  return writer.write(() =>
    writer.tasks.listWithStatus('active').flatMap((task) => {
      if (beganNothing(task)) {
        writer.patch(task.id, { status: 'open', activity: null, gate: null, startedAt: null });
        const text = 'returned to the queue - the start did not finish';
        return writer.addEvent({ taskId: task.id, actor: 'host', kind: 'status', text, feed: true });
      }
      if (task.activity === 'running') writer.patch(task.id, { activity: 'interrupted' });
      return [];
    }),
  );
}

/** Work on another computer has no working copy here, and work in place has none at all: a conversation tells. */
function beganNothing(task: TaskRecord): boolean {
  return !task.sessionFile && (task.worktreeDir === '' || task.deviceId !== null);
}
