/*
 * Joins the scheduler to the running core and then starts it. The scheduler learns how to see and
 * end a task's hold, gets the heartbeat, and crewmate starts are passed on to the run notes. A
 * change in what can be listened to is announced as a change of the automations. Each subscription
 * and the stop go on `closing`, which undoes them in reverse order, so the scheduler stops first.
 */
import { sameValue } from '../../shared/common/sameValue.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { Listeners } from '../common/listeners.ts';
import type { CrewSupervisor } from '../crew/crewSupervisor.ts';
import type { CoreEventBus } from '../events.ts';
import type { EventSources } from './eventSources.ts';
import { type HeartbeatHost, heartbeat } from './heartbeat.ts';
import type { RunNotes } from './runNotes.ts';
import type { Scheduler } from './scheduler.ts';

export interface StartedAutomations extends HeartbeatHost {
  readonly scheduler: Scheduler;
  readonly supervisor: { readonly members: Pick<CrewSupervisor['members'], 'gates'> };
  readonly tasks: HeartbeatHost['tasks'];
  readonly runNotes: Pick<RunNotes, 'handOver'>;
  readonly crewmateStarts: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly eventSources: Pick<EventSources, 'listenable'>;
  readonly events: Pick<CoreEventBus, 'emit' | 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

/**
 * An unknown or closed task counts as not held, even if a hold is still in its record.
 */
function isHeldUntil(task: TaskRecord | undefined): boolean {
  return task !== undefined && !isClosedTask(task) && task.hold?.kind === 'at-time';
}

/** Fires what came due while the app was closed, and from then on goes by the clock. */
export function startAutomations(services: StartedAutomations): void {
  const { scheduler, supervisor, tasks, ticker, closing } = services;
  const { gates } = supervisor.members;
  scheduler.holdsTasks({
    isHeld: (taskId) => isHeldUntil(tasks.get(taskId)),
    end(taskId) {
      const task = tasks.get(taskId);
      if (task) gates.endHold(task, 'what it waited for has happened', ticker.now());
    },
  });
  scheduler.beats(heartbeat(services));
  closing.defer(services.crewmateStarts.subscribe((taskId) => services.runNotes.handOver(taskId)));
  // Compared by value with each later reading, so an integrations event that leaves the sources as
  // they were announces nothing.
  let told = services.eventSources.listenable();
  closing.defer(
    services.events.subscribe((...[channel]) => {
      if (channel !== 'amx:integrations') return;
      const now = services.eventSources.listenable();
      if (sameValue(told, now)) return;
      told = now;
      services.events.emit('amx:automation:changed', { ok: true });
    }),
  );
  // Comes last: overdue rules may fire now, and they need the holds, the heartbeat and the
  // subscriptions in place.
  scheduler.start();
  closing.defer(() => scheduler.stop());
}
