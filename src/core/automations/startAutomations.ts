import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CrewSupervisor } from '../crew/crewSupervisor.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { EventSources } from './eventSources.ts';
import { type HeartbeatHost, heartbeat } from './heartbeat.ts';
import { holdEvents } from './holdEvents.ts';
import type { Scheduler } from './scheduler.ts';

export interface StartedAutomations extends HeartbeatHost {
  readonly scheduler: Scheduler;
  readonly eventSources: EventSources;
  readonly supervisor: { readonly members: Pick<CrewSupervisor['members'], 'gates' | 'holdRules'> };
  readonly tasks: HeartbeatHost['tasks'] & Pick<TaskService, 'get'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly closing: AsyncDisposableStack;
}

function isHeldUntil(task: TaskRecord | undefined): boolean {
  return task !== undefined && !isClosedTask(task) && task.hold?.kind === 'at-time';
}

/** Fires what came due while the app was closed, and from then on goes by the clock. */
export function startAutomations(services: StartedAutomations): void {
  const { scheduler, eventSources, supervisor, tasks, ticker, closing } = services;
  const { gates, holdRules } = supervisor.members;
  holdRules.endsWith(holdEvents(scheduler, eventSources));
  scheduler.holdsTasks({
    isHeld: (taskId) => isHeldUntil(tasks.get(taskId)),
    end(taskId) {
      const task = tasks.get(taskId);
      if (task) gates.endHold(task, 'what it waited for has happened', ticker.now());
    },
  });
  scheduler.beats(heartbeat(services));
  scheduler.start();
  closing.defer(() => scheduler.stop());
}
