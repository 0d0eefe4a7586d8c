import { handlers } from '../dispatcher/handlers.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TaskProtocol } from './taskProtocol.ts';

export interface BoardServices {
  readonly taskBoard: Pick<TaskProtocol, 'read'>;
  readonly tasks: Pick<TaskService, 'byKey'>;
}

export function boardHandlers({ taskBoard, tasks }: BoardServices) {
  return handlers({
    'amx:tasks:board': () => taskBoard.read(),
    'amx:tasks:keys': (keys) =>
      [...new Set(keys)].flatMap((named) => {
        const task = tasks.byKey(named);
        return task ? [{ key: named, id: task.id, title: task.title, status: task.status }] : [];
      }),
  });
}
