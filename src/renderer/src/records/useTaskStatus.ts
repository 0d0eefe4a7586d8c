import type { TaskView } from '../../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { withPartsStatus } from '../../../shared/taskWords/partsStatus.ts';
import { type TaskStatusReading, taskStatusOf } from '../../../shared/taskWords/taskPresentation.ts';
import { presentTask, taskWaitStatus } from '../../../shared/taskWords/taskWaits.ts';
import { useShellStore } from '../state/shell.ts';

const NO_ROWS: readonly TaskView[] = [];

/** How a task stands. What its record says above its facts is left to that, and told only in its summary. */
export function useTaskStatus(
  detail: TaskDetail,
  now: number,
  place: 'record' | 'summary',
): TaskStatusReading {
  const cards = useShellStore((state) => state.cards);
  const rows = useShellStore(({ board }) => board?.tasks ?? NO_ROWS);
  const task = presentTask(withPartsStatus(detail, rows), cards);
  const standing = taskStatusOf(task);
  const reading = taskWaitStatus(task, standing, now);
  return place === 'summary' && reading.reason === '' ? standing : reading;
}
