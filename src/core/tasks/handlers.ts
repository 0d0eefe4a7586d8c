/*
 * Answers two requests about tasks: one pins or unpins a task in the captain's name, the other
 * turns a reference into a task and broadcasts that its record is shown.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { TaskService } from './taskService.ts';

export function taskHandlers(
  tasks: Pick<TaskService, 'resolve' | 'updateFields'>,
  broadcastEvent: (event: ZwEvent) => void,
) {
  return handlers({
    'amx:task:pin': (taskId, pinned) => {
      tasks.updateFields(taskId, { pinned }, 'captain');
      return { ok: true } as const;
    },
    'amx:tasks:show': (reference) => {
      const task = tasks.resolve(reference);
      if (task === undefined) {
        // For the steerwright: no window asks for a task that it doesn't know.
        throw new Error(`No task ${reference}. Read its key from the task board or tasks.`);
      }
      const { id, key, title } = task;
      // Carries the id that was resolved, since the reference may be a key.
      broadcastEvent({ type: 'task_record_shown', taskId: id });
      return { id, key, title };
    },
  });
}
