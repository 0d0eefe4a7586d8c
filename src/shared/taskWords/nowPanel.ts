import {
  taskCountWaiting,
  taskCountWorking,
  taskGroupBacklog,
  taskGroupLanded,
  taskGroupQueued,
  taskGroupWaiting,
  taskGroupWorking,
} from '../i18n/messages.ts';
import type { TaskBoard, TaskView } from '../records/taskBoard.ts';

export const NOW_GROUPS = {
  waiting: taskGroupWaiting,
  working: taskGroupWorking,
  queued: taskGroupQueued,
  backlog: taskGroupBacklog,
  landed: taskGroupLanded,
} as const;
export type NowGroup = keyof typeof NOW_GROUPS;

type GroupedRow = Pick<TaskView, 'status' | 'closedReason' | 'startPolicy' | 'waitingCardId'> &
  Partial<Pick<TaskView, 'backlogSince' | 'answerNoteId'>>;

/** The group in which a row lists, or none for a closed one that nobody looks for. */
export function nowGroupOf(row: GroupedRow): NowGroup | undefined {
  if (row.status === 'done' || row.status === 'dropped') {
    if (row.answerNoteId !== undefined) return 'waiting';
    return row.status === 'done' && ['landed', 'merged'].includes(row.closedReason ?? '')
      ? 'landed'
      : undefined;
  }
  if (row.waitingCardId !== null) return 'waiting';
  if (row.status === 'active') return row.backlogSince ? 'backlog' : 'working';
  return row.startPolicy === 'on-request' ? 'backlog' : 'queued';
}

/** A closed row that still has something for the captain. */
export function shownBeforeDone(row: GroupedRow): boolean {
  const group = nowGroupOf(row);
  return group !== undefined && group !== 'landed';
}

/** Whether there is anything to list, finished work that the board leaves out included. */
export function onRail({ tasks, closedLeftOut }: Pick<TaskBoard, 'tasks' | 'closedLeftOut'>): boolean {
  return tasks.length > 0 || Object.values(closedLeftOut?.done ?? {}).some((ids) => ids.length > 0);
}

/** How much waits for the captain and how much is under way, in one line. */
export function nowCountsLine({ tasks }: { readonly tasks: readonly GroupedRow[] }): string {
  const count = (group: NowGroup) => tasks.filter((row) => nowGroupOf(row) === group).length;
  return [taskCountWaiting({ count: count('waiting') }), taskCountWorking({ count: count('working') })].join(
    ' · ',
  );
}
