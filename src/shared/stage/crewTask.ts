import type { TaskView } from '../records/taskBoard.ts';

/** What the crew's stage reads of a task on the board. */
export type CrewTask = Pick<
  TaskView,
  'id' | 'key' | 'kind' | 'status' | 'activity' | 'parentId' | 'blockedBy' | 'createdAt'
> &
  Partial<
    Pick<
      TaskView,
      'workPosture' | 'tier' | 'executionDeviceId' | 'reviewOf' | 'pinnedAt' | 'priority' | 'programParts'
    >
  > & {
    /** Set on work that the home runs as parts. */
    readonly program?: unknown;
  };

/** Whether a program has a mark on the stage: from its beginning to its end, also between two parts. */
export function isLiveProgram({ program, status }: Pick<CrewTask, 'program' | 'status'>): boolean {
  return Boolean(program) && status === 'active';
}

/** Whether somebody is out on a task. A program has a mark instead, and a question is asked by nobody. */
export function isCrewmate({
  kind,
  status,
  activity,
  program,
}: Pick<CrewTask, 'kind' | 'status' | 'activity' | 'program'>): boolean {
  return !program && kind !== 'question' && status !== 'done' && status !== 'dropped' && activity !== null;
}
