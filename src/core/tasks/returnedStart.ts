import type { TaskGate, TaskRecord } from '../../shared/records/task.ts';
import type { TaskEvent } from '../../shared/records/taskEvent.ts';
import type { TaskPatch } from '../storage/tasks/taskStore.ts';
import { heldBy } from './gates.ts';
import type { TaskWriter } from './taskWriter.ts';

type ReturnedWith = Omit<TaskPatch, 'gate' | 'hold'> & {
  readonly feed?: boolean;
  /** What the task waits for outside it. */
  readonly hold?: TaskGate | null;
};

/** Puts a task whose start came to nothing back in the queue, with a line that says why. */
export function returnToQueue(
  writer: TaskWriter,
  task: TaskRecord,
  why: string,
  { feed = false, hold = null, ...patch }: ReturnedWith = {},
): TaskEvent {
  const { id, sessionFile, startedAt, deviceId } = task;
  endStartAttempt(writer, id);
  writer.patch(id, {
    status: 'open',
    activity: null,
    ...heldBy(writer, task, hold),
    assignee: null,
    model: null,
    accountId: null,
    // What began earlier has begun, also when it can't go on now.
    startedAt: sessionFile ? startedAt : null,
    // The next start chooses its computer anew.
    ...(deviceId !== null && !sessionFile && { deviceId: null, workspaceState: 'none' as const }),
    ...patch,
  });
  return writer.addEvent({
    taskId: id,
    actor: 'host',
    kind: 'status',
    text: `returned to the queue - ${why}`,
    feed,
  });
}

/** Answers whether there was one. */
export function endStartAttempt(writer: TaskWriter, taskId: string): boolean {
  if (writer.tasks.execution.startAttempt(taskId) === undefined) return false;
  writer.tasks.execution.setStartAttempt(taskId, null);
  if (!writer.tasks.has(taskId)) return true;
  writer.touch(taskId);
  writer.moved(taskId);
  return true;
}
