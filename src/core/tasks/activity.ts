import { randomUUID } from 'node:crypto';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { TaskEvent } from '../../shared/records/taskEvent.ts';
import type { ActivityTrail } from '../dispatcher/actionTrail.ts';
import type { TaskService } from './taskService.ts';

/** Tells Activity the lines of tasks that are meant for it, those from the start included; answers what ends it. */
export function tellActivity(
  tasks: Pick<TaskService, 'bootEvents' | 'onChange'>,
  broadcastEvent: (event: ZwEvent) => void,
): () => void {
  const tell = (events: readonly TaskEvent[]) => {
    for (const { feed, taskId, kind, text, actor, at, data } of events) {
      if (feed) broadcastEvent({ type: 'task_event', taskId, kind, text, actor, at, data, feed });
    }
  };
  tell(tasks.bootEvents);
  return tasks.onChange(({ events }) => tell(events));
}

/** Keeps each change of a setting as an operation that is done, titled with what was changed. */
export function operationTrail(
  tasks: Pick<TaskService, 'atomic' | 'create' | 'close' | 'get' | 'updateFields'>,
): ActivityTrail {
  return {
    record: (title) =>
      tasks.atomic(() => {
        const id = randomUUID();
        tasks.create({ id, kind: 'operation', title, prompt: '', repoId: null, actor: 'host' });
        tasks.close(id, { status: 'done', reason: 'settled', actor: 'host' });
        return id;
      }),
    reword(id, title) {
      if (tasks.get(id) === undefined) return false;
      tasks.updateFields(id, { title }, 'host');
      return true;
    },
  };
}
