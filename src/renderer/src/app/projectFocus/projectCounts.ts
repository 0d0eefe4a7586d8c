import type { TaskBoard } from '../../../../shared/records/taskBoard.ts';
import { nowGroupOf } from '../../../../shared/taskWords/nowPanel.ts';
import { taskStatusOf } from '../../../../shared/taskWords/taskPresentation.ts';

/** How many tasks wait for the captain, and how many are worked on. */
export interface ProjectCounts {
  readonly waiting: number;
  readonly working: number;
}

/** The counts of each project on the board, and under null those of all of them. */
export function projectCounts(board: TaskBoard | null): ReadonlyMap<string | null, ProjectCounts> {
  const counts = new Map<string | null, ProjectCounts>();
  for (const task of board?.tasks ?? []) {
    const isWaiting = nowGroupOf(task) === 'waiting';
    const isWorking = !isWaiting && taskStatusOf(task).mark === 'working';
    for (const project of [task.projectId, null]) {
      const { waiting, working } = counts.get(project) ?? { waiting: 0, working: 0 };
      counts.set(project, { waiting: waiting + Number(isWaiting), working: working + Number(isWorking) });
    }
  }
  return counts;
}
