/*
 * Starts three watches and leaves what ends each of them to `closing`. That stack disposes in
 * reverse, so the device listener ends first and the watch of the placed sessions last.
 */
import type { WorkDevices } from '../connection/workLink.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { PlacedSessions } from './placedSessions.ts';
import type { WorkComputers } from './workComputers.ts';

export interface StartedPlaced {
  readonly placedSessions: PlacedSessions;
  readonly workComputers: WorkComputers;
  readonly deviceLink: Pick<WorkDevices, 'onWorkDevice'>;
  readonly tasks: Pick<TaskService, 'listActive' | 'refreshPresentation'>;
  readonly closing: AsyncDisposableStack;
}

/** From now on the computers that run work are met as they come. */
export function startPlaced(services: StartedPlaced): void {
  const { placedSessions, workComputers, deviceLink, tasks, closing } = services;
  closing.defer(placedSessions.watch());
  closing.defer(workComputers.watch());
  closing.defer(
    deviceLink.onWorkDevice((changed) => {
      // A task with a null `deviceId` never matches, so a change of one computer refreshes only
      // the active tasks placed on it.
      const there = tasks.listActive().filter(({ deviceId }) => deviceId === changed.deviceId);
      tasks.refreshPresentation(there.map(({ id }) => id));
    }),
  );
}
