import { type NowGroup, nowGroupOf } from '@ambrovex/contracts';
import {
  byClosing,
  byUrgency,
  isClosed,
  isPinned,
  type PanelTaskBoard,
  type PanelTaskRow,
} from './taskBoard.ts';
import { passesFilter, type TaskFilter } from './taskFilter.ts';

/** The groups in the order in which they are listed. */
export const GROUPS = ['pinned', 'waiting', 'working', 'queued', 'backlog', 'landed', 'earlier'] as const;
export type TaskGroup = (typeof GROUPS)[number];

export interface TaskRow {
  readonly task: PanelTaskRow;
  readonly group: TaskGroup;
  /** 0 at the top of a tree, 1 for a part, 2 for a part of a part. */
  readonly depth: number;
  /** Under Pinned, the group where it stands without the pin. */
  readonly home?: NowGroup;
}

export type TaskRows = ReadonlyMap<TaskGroup, readonly TaskRow[]>;

type Tasks = ReadonlyMap<string, PanelTaskRow>;
type Groups = ReadonlyMap<string, TaskGroup>;

/** The rows of each group that has some. */
export function rowsOf({ tasks }: Pick<PanelTaskBoard, 'tasks'>, filter: TaskFilter): TaskRows {
  const all: Tasks = new Map(tasks.map((task) => [task.id, task]));
  const homes = homesOf(tasks, all);
  const pinned = new Set(tasks.filter((task) => isUnderPin(task, homes, all)));
  const groups: Groups = new Map([
    ...homesOf(
      tasks.filter((task) => !pinned.has(task)),
      all,
    ),
    ...[...pinned].map(({ id }) => [id, 'pinned'] as const),
  ]);

  const shown = new Set(tasks.filter((task) => groups.has(task.id) && passesFilter(task, filter)));
  const parts = Map.groupBy(shown, (task) => {
    const above = rowAbove(task, groups, all);
    return above && shown.has(above) ? above : groups.get(task.id);
  });
  const under = (above: PanelTaskRow | TaskGroup, group: TaskGroup, depth: number): readonly TaskRow[] =>
    (parts.get(above) ?? []).toSorted(group === 'landed' ? byClosing : openFirst).flatMap((task) => {
      const home = group === 'pinned' ? homes.get(task.id) : undefined;
      return [{ task, group, depth, ...(home && { home }) }, ...under(task, group, depth + 1)];
    });
  return new Map(GROUPS.flatMap((group) => (parts.has(group) ? [[group, under(group, group, 0)]] : [])));
}

/** Closed tasks that match as well and stand in no group, once the search has words: older ones, and those that nobody lists. */
export function earlierRowsOf(
  closed: readonly PanelTaskRow[],
  rows: TaskRows,
  filter: TaskFilter,
): readonly TaskRow[] {
  const listed = new Set([...rows.values()].flat().map(({ task }) => task.id));
  // A search answers some that the board has too.
  const byId = new Map(closed.map((task) => [task.id, task]));
  return [...byId.values()]
    .filter((task) => isClosed(task) && !listed.has(task.id) && passesFilter(task, filter))
    .toSorted(byClosing)
    .map((task) => ({ task, group: 'earlier', depth: 0 }));
}

/**
 * Where each task lists without pins. A tree in which somebody works stands together, what waits in it included; only what
 * the captain has to decide and what is finished lists apart.
 */
function homesOf(tasks: readonly PanelTaskRow[], all: Tasks): ReadonlyMap<string, NowGroup> {
  const own = new Map(
    tasks.flatMap((task) => {
      const group = nowGroupOf(task);
      return group ? [[task.id, group] as const] : [];
    }),
  );
  const isOngoing = ({ id }: PanelTaskRow) => ['working', 'queued', 'backlog'].includes(own.get(id) ?? '');
  const topOf = (task: PanelTaskRow): PanelTaskRow => {
    let top = task;
    for (let each = parentOf(task, all); each && own.get(each.id) !== 'waiting'; each = parentOf(each, all)) {
      if (isOngoing(each)) top = each;
    }
    return top;
  };
  const ongoing = tasks.filter(isOngoing);
  const busy = new Set(ongoing.filter(({ id }) => own.get(id) === 'working').map(topOf));
  return new Map([
    ...own,
    ...ongoing.filter((task) => busy.has(topOf(task))).map(({ id }) => [id, 'working'] as const),
  ]);
}

/** Whether a task is pinned or belongs to one that is. What is finished leaves the pinned tree, unless it is pinned itself. */
function isUnderPin(task: PanelTaskRow, homes: Groups, all: Tasks): boolean {
  if (!homes.has(task.id)) return false;
  if (isPinned(task)) return true;
  if (homes.get(task.id) === 'landed') return false;
  for (let each = parentOf(task, all); each; each = parentOf(each, all)) {
    if (isPinned(each) && homes.has(each.id)) return true;
  }
  return false;
}

/** The task of the same group that a part stands under; the parts of a finished one move up in its place. */
function rowAbove(task: PanelTaskRow, groups: Groups, all: Tasks): PanelTaskRow | undefined {
  const isBeside = ({ id }: PanelTaskRow) => groups.get(id) === groups.get(task.id);
  let above = parentOf(task, all);
  while (above && !isBeside(above) && isClosed(above)) above = parentOf(above, all);
  return above && isBeside(above) ? above : undefined;
}

function parentOf({ parentId }: PanelTaskRow, all: Tasks): PanelTaskRow | undefined {
  return parentId === null ? undefined : all.get(parentId);
}

function openFirst(one: PanelTaskRow, other: PanelTaskRow): number {
  return Number(isClosed(one)) - Number(isClosed(other)) || byUrgency(one, other);
}
