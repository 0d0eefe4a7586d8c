import type { TaskBoard } from '../records/taskBoard.ts';
import { crewStatusOf } from '../stage/crewSignal.ts';
import { isCrewmate } from '../stage/crewTask.ts';
import type { CrewLevel } from './style.ts';

/** From so many crewmates at work on, the crew is busy. */
const BUSY = 3;

/** How busy the crew is, as the music hears it. */
export function crewLevelOf(board: Pick<TaskBoard, 'tasks'> | null): CrewLevel {
  const working = (board?.tasks ?? []).filter(
    (task) => isCrewmate(task) && crewStatusOf(task.activity) === 'working',
  ).length;
  return working === 0 ? 0 : working < BUSY ? 1 : 2;
}

/** Whether something was merged between two boards. */
export function hasMerged(
  before: Pick<TaskBoard, 'tasks'> | null,
  now: Pick<TaskBoard, 'tasks'> | null,
): boolean {
  if (!before || !now) return false;
  const merged = new Set(before.tasks.filter(isMerged).map(({ id }) => id));
  return now.tasks.some((task) => isMerged(task) && !merged.has(task.id));
}

function isMerged({ closedReason }: TaskBoard['tasks'][number]): boolean {
  return closedReason === 'merged';
}
