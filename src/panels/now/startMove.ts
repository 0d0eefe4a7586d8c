import { taskMovesOf } from '@ambrovex/contracts';
import type { PanelTaskRow } from './taskBoard.ts';

/** The move that puts a crewmate to work on a task of the backlog, while there is one. */
export function startMoveOf(task: PanelTaskRow): 'start-task' | 'continue-task' | undefined {
  const moves = task.key === '' ? undefined : taskMovesOf(task);
  if (moves?.['start-task'].ok) return 'start-task';
  return moves?.['continue-task'].ok ? 'continue-task' : undefined;
}
