import type { TaskChange } from './taskWriter.ts';

/** The tasks that a change has closed. A later line on a closed task closes nothing. */
export function closedTasks({ events }: Pick<TaskChange, 'events'>): readonly string[] {
  return events.flatMap(({ taskId, kind, data }) =>
    kind === 'status' && (data?.status === 'dropped' || data?.status === 'done') ? taskId : [],
  );
}
