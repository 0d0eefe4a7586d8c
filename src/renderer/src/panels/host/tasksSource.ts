import { nowCountsLine, nowGroupOf, onRail } from '../../../../shared/taskWords/nowPanel.ts';
import { ONLY_SUMMARY, type PanelSummary } from './panelSource.ts';
import { readSource } from './readSource.ts';

/** Whether there are tasks to show. Where none of them lists any more, the panel stands folded. */
export const tasksContent = readSource('tasks.board', {}, (board) => {
  if (!onRail(board)) return null;
  return board.closedLeftOut || board.tasks.some(nowGroupOf) ? 'tasks' : ONLY_SUMMARY;
});

let last: PanelSummary = { text: '' };
export const tasksSummary = readSource('tasks.board', {}, (board) => {
  const text = nowCountsLine(board);
  if (text !== last.text) last = { text };
  return last;
});
