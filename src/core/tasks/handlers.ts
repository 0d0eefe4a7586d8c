import { taskUnknown } from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { HandlersFor } from '../dispatcher/handlers.ts';
import type { TaskService } from './taskService.ts';

export function taskHandlers(
  tasks: Pick<TaskService, 'resolve'>,
  broadcastEvent: (event: ZwEvent) => void,
): HandlersFor<'amx:tasks:show'> {
  return {
    'amx:tasks:show': (reference) => {
      const task = tasks.resolve(reference);
      if (task === undefined) throw new Error(taskUnknown({ reference }));
      const { id, key, title } = task;
      broadcastEvent({ type: 'task_record_shown', taskId: id });
      return { id, key, title };
    },
  };
}
