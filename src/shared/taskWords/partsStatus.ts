import type { TaskView } from '../records/taskBoard.ts';
import { type TaskMark, type TaskStatusInput, taskStatusOf } from './taskPresentation.ts';

type Parent = TaskStatusInput & Pick<TaskView, 'id'>;

/** A task with the mark that its open parts on the board read together: one that waits for the captain comes first. */
export function withPartsStatus<Task extends Parent>(task: Task, board: readonly TaskView[]): Task {
  if (task.children.total === 0) return task;
  const parts = board.filter((part) => part.parentId === task.id && part.closedAt === null);
  const marks = parts.map((part) => taskStatusOf(withPartsStatus(part, board)).mark);
  const partsStatus = (['waiting', 'working'] satisfies TaskMark[]).find((mark) => marks.includes(mark));
  return partsStatus ? { ...task, partsStatus } : task;
}
