/*
 * Answers the windows' requests about tasks by passing them to the board, the records or the task
 * service. A detail or origin that is not found is sent as null, and search results are copied
 * into a new array.
 */
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TaskProtocol } from './taskProtocol.ts';
import type { TaskRecords } from './taskRecords.ts';

export interface BoardServices {
  readonly taskBoard: Pick<TaskProtocol, 'read'>;
  readonly taskRecords: TaskRecords;
  readonly tasks: Pick<TaskService, 'byKey' | 'capture' | 'filings'>;
}

export function boardHandlers({ taskBoard, taskRecords, tasks }: BoardServices) {
  return handlers({
    'amx:tasks:board': () => taskBoard.read(),
    'amx:tasks:detail': async (reference) => (await taskRecords.detail(reference)) ?? null,
    'amx:tasks:search': async (words) => [...(await taskRecords.search(words))],
    'amx:tasks:origin': (taskId) => tasks.capture.originAbout(taskId) ?? null,
    'amx:tasks:opened': (taskId) => {
      tasks.filings.markOpened(taskId);
      return OK;
    },
    'amx:tasks:keys': (keys) =>
      [...new Set(keys)].flatMap((named) => {
        // Duplicates are gone by now, and a key without a task adds nothing: asking for k1, k1 and
        // an unknown k9 gives one entry. The entry repeats the key as it was asked, so the caller
        // can match it.
        const task = tasks.byKey(named);
        return task ? [{ key: named, id: task.id, title: task.title, status: task.status }] : [];
      }),
  });
}
