import type { ZwEvent } from '../../shared/records/event.ts';
import { tellActivity } from './activity.ts';
import type { TaskService } from './taskService.ts';

export interface StartedTasks {
  readonly tasks: Pick<TaskService, 'bootEvents' | 'onChange'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

export function startTasks({ tasks, broadcastEvent, closing }: StartedTasks): void {
  closing.defer(tellActivity(tasks, broadcastEvent));
}
