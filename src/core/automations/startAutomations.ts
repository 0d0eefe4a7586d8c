import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { Listeners } from '../common/listeners.ts';
import type { CrewBriefPart, CrewToolPart } from '../crew/crewCore.ts';
import type { CrewSupervisor } from '../crew/crewSupervisor.ts';
import { type HeartbeatHost, heartbeat } from './heartbeat.ts';
import { RunNotes, type RunNotesHost } from './runNotes.ts';
import type { Scheduler } from './scheduler.ts';

export interface StartedAutomations extends HeartbeatHost, Pick<RunNotesHost, 'paths'> {
  readonly scheduler: Scheduler;
  readonly supervisor: { readonly members: Pick<CrewSupervisor['members'], 'gates'> };
  readonly tasks: HeartbeatHost['tasks'] & RunNotesHost['tasks'];
  readonly crewServes: (part: CrewToolPart) => void;
  readonly crewReads: (part: CrewBriefPart) => void;
  readonly crewmateStarts: Pick<Listeners<[taskId: string]>, 'subscribe'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly closing: AsyncDisposableStack;
}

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
  const notes = new RunNotes(services);
  services.crewServes(notes.toolsFor);
  services.crewReads((taskId) => notes.section(taskId));
  closing.defer(services.crewmateStarts.subscribe((taskId) => notes.handOver(taskId)));
  scheduler.start();
  closing.defer(() => scheduler.stop());
}
