/*
 * Connects ResourcePressure to the running app. At each tick the view of the computers is read and
 * handed to observe, whose wakes go to the inbox and whose lines are broadcast as events. Wakes
 * and the list of what was told use the same inbox, so a new run finds its open warnings.
 */
import { randomUUID } from 'node:crypto';
import type { ZwEvent } from '../../shared/records/event.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { ComputersArea } from './createComputers.ts';
import { ResourcePressure } from './resourcePressure.ts';

export interface StartedComputers extends Pick<ComputersArea, 'computersView' | 'leftBehind'> {
  readonly ticker: SessionClock;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly inbox: Pick<InboxStore, 'enqueueWake' | 'told'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** Watches the memory of the crew's computers. */
export function startComputers(services: StartedComputers): void {
  const { computersView, leftBehind, ticker, tasks, inbox, broadcastEvent, closing } = services;
  const pressure = new ResourcePressure({
    taskKey(taskId) {
      const task = tasks.get(taskId);
      return task ? taskHandle(task) : taskId;
    },
    leftBehind: (computerId) => (computerId === null ? leftBehind.list() : undefined),
    // The result must be passed on: a null from it keeps the activity line from being broadcast.
    notify: (wake) => inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent'),
    activity: ({ text }) => broadcastEvent({ type: 'personalized', text, run: { id: randomUUID() } }),
    heard: (prefix) => inbox.told('', prefix),
    now: ticker.now,
  });
  const look = async () => pressure.observe(await computersView.read());
  closing.defer(
    ticker.register('resource-pressure', TICK_PERIOD_MS, () => {
      // The tick doesn't wait for the look, so a failure has to be caught here or it would be an
      // unhandled rejection. The next tick looks again.
      look().catch((error: unknown) => {
        console.error('[computers] The memory of the computers could not be looked at:', error);
      });
    }),
  );
}
