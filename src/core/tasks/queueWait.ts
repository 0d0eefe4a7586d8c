import type { TaskRecord } from '../../shared/records/task.ts';
import type { StartWaits } from './startWaits.ts';
import type { TaskWriter } from './taskWriter.ts';

/**
 * What an unstarted task waits on, as saved beside the time at which that wait began. A gate is named with what
 * identifies it, since another gate is another wait.
 */
type QueueWait = 'tasks' | 'parts' | `gate:${string}` | 'failed-start' | 'word' | 'turn';

function queueWaitOf(task: TaskRecord, writer: TaskWriter, waits: StartWaits): QueueWait | null {
  if (task.status !== 'open' || task.kind !== 'work') return null;
  if (writer.tasks.execution.startAttempt(task.id)) return null;
  if (waits.waitingOn(task).length > 0) return 'tasks';
  if (writer.tasks.liveChildIds(task.id).length > 0) return 'parts';
  if (task.gate) return `gate:${[task.gate.kind, task.gate.ref, task.gate.until].join(':')}`;
  if (task.startNotice) return 'failed-start';
  return task.startPolicy === 'on-request' ? 'word' : 'turn';
}

/**
 * Dates the waits that changed, for tasks that moved in the graph and those around them. The timeline folds, so a
 * wait's beginning can't be read there later.
 */
export function dateQueueWaits(moved: ReadonlySet<string>, writer: TaskWriter, waits: StartWaits): void {
  const around = [...moved].flatMap((id) => [
    id,
    ...writer.links.listFrom(id).flatMap(({ type, toId }) => (type === 'blocks' ? toId : [])),
    writer.tasks.standing(id)?.parentId ?? [],
  ]);
  for (const id of new Set(around.flat())) {
    const task = writer.tasks.get(id);
    const waitingOn = task && queueWaitOf(task, writer, waits);
    if (task === undefined || waitingOn === undefined || waitingOn === task.waitingOn) continue;
    writer.patch(id, { waitingOn, waitingSince: waitingOn && writer.now });
  }
}
