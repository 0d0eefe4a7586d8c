import type { TaskBoard, TaskView } from '../../../../shared/records/taskBoard.ts';

const lookups = new WeakMap<TaskBoard, ReadonlyMap<string, TaskView>>();

/** The board's tasks by their keys, put together once for each board. */
export function tasksByKey(board: TaskBoard): ReadonlyMap<string, TaskView> {
  const known = lookups.get(board) ?? new Map(board.tasks.map((task) => [task.key, task]));
  lookups.set(board, known);
  return known;
}
