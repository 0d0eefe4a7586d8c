import {
  nowGroupOf,
  nowPanelAllProjects,
  nowPanelBoardWordFound,
  nowPanelBoardWordPart,
  nowPanelBoardWordUrgent,
  nowPanelWordBlocked,
  nowPanelWordHeld,
} from '@ambrovex/contracts';
import {
  byClosing,
  byUrgency,
  isClosed,
  isTask,
  type PanelProject,
  type PanelTaskRow,
} from '../../taskBoard.ts';
import { passesFilter, type TaskFilter } from '../../taskFilter.ts';

/** The lanes of the board, in their order. */
export const LANES = ['waiting', 'backlog', 'queued', 'working', 'landed', 'dropped', 'earlier'] as const;
export type BoardLane = (typeof LANES)[number];

export interface BoardTile {
  readonly task: PanelTaskRow;
  /** 1 for a part that stands under its parent. */
  readonly depth: 0 | 1;
  readonly word: string | undefined;
}
export type BoardTiles = ReadonlyMap<BoardLane, readonly BoardTile[]>;

export interface BoardRead {
  readonly at: number;
  readonly tasks: readonly PanelTaskRow[];
  readonly projects: readonly PanelProject[];
  /** Closed work that the board no longer holds and that Find's words found. */
  readonly older?: readonly PanelTaskRow[];
}

/** How long closed work has a lane. */
const RECENT_MS = 7 * 24 * 60 * 60_000;
const URGENT_PRIORITY = 0;

/** The lane of a task when the board was read, or none for what closed long ago and for what the steerwright settled. */
export function boardLaneOf(task: PanelTaskRow, at: number): BoardLane | undefined {
  const { status, kind, closedAt } = task;
  const group = nowGroupOf(task);
  if (!isClosed(task) || group === 'waiting') return group;
  if (kind !== 'work' || closedAt === null || at - closedAt > RECENT_MS) return undefined;
  return status === 'done' ? 'landed' : 'dropped';
}

/** The tiles of each lane that has any, in the order of the lanes. */
export function boardTilesOf(read: BoardRead, filter: TaskFilter): BoardTiles {
  const isShown = (task: PanelTaskRow) => passesFilter(task, filter);
  const shown = read.tasks.filter(isShown);
  const lanes = new Map<BoardLane | undefined, readonly PanelTaskRow[]>(
    Map.groupBy(shown, (task) => boardLaneOf(task, read.at)),
  );
  if (filter.query.trim() !== '') {
    const found = [...(read.older ?? []).filter(isShown), ...(lanes.get(undefined) ?? [])];
    const held = new Set(read.tasks.flatMap((task) => (boardLaneOf(task, read.at) ? [task.id] : [])));
    const earlier = found.filter((task) => isClosedWork(task) && !held.has(task.id));
    if (earlier.length > 0)
      lanes.set('earlier', [...new Map(earlier.map((task) => [task.id, task])).values()]);
  }
  const keys = new Map(read.tasks.map(({ id, key }) => [id, key]));
  return new Map(
    LANES.flatMap((lane) => {
      const inLane = lanes.get(lane);
      return inLane
        ? [[lane, nested(inLane.toSorted(CLOSED_LANES.includes(lane) ? byClosing : byUrgency), keys)]]
        : [];
    }),
  );
}

/** A tile's one dim word. A part that stands alone is given its parent's key. */
export function tileWordOf(task: PanelTaskRow, parentKey?: string): string | undefined {
  const { flags, priority, status, foundOn } = task;
  if (flags.blocked) return nowPanelWordBlocked();
  if (flags.held) return nowPanelWordHeld();
  if (priority === URGENT_PRIORITY && status !== 'done' && isTask(task)) return nowPanelBoardWordUrgent();
  if (foundOn !== undefined) return nowPanelBoardWordFound({ task: foundOn });
  return parentKey === undefined ? undefined : nowPanelBoardWordPart({ task: parentKey });
}

/** How much of the backlog a crewmate filed and the captain has yet to open. */
export function newInBacklog(tiles: BoardTiles): number {
  return (tiles.get('backlog') ?? []).filter(({ task }) => task.foundOn !== undefined && task.filingNew)
    .length;
}

export interface BoardChip {
  /** Null for all projects. */
  readonly id: string | null;
  readonly label: string;
}

/** The projects to choose from, where there are two or more with tiles. */
export function boardChipsOf({ tasks, projects, at }: BoardRead): readonly BoardChip[] {
  const withTiles = new Set(tasks.filter((task) => boardLaneOf(task, at)).map(({ projectId }) => projectId));
  const chips = projects.filter(({ id }) => withTiles.has(id)).map(({ id, key }) => ({ id, label: key }));
  return chips.length < 2 ? [] : [{ id: null, label: nowPanelAllProjects() }, ...chips];
}

function isClosedWork(task: PanelTaskRow): boolean {
  return task.kind === 'work' && isClosed(task);
}

const CLOSED_LANES: readonly BoardLane[] = ['landed', 'dropped', 'earlier'];

/** Parts follow the parent that is in the same lane, whatever their own parts are. */
function nested(rows: readonly PanelTaskRow[], keys: ReadonlyMap<string, string>): readonly BoardTile[] {
  const here = new Set(rows.map(({ id }) => id));
  const parts = Map.groupBy(rows, ({ parentId }) =>
    parentId !== null && here.has(parentId) ? parentId : undefined,
  );
  const under = ({ id }: PanelTaskRow): readonly BoardTile[] =>
    (parts.get(id) ?? []).flatMap((task) => [{ task, depth: 1, word: tileWordOf(task) }, ...under(task)]);
  return (parts.get(undefined) ?? []).flatMap((task) => {
    const parentKey = task.parentId === null ? undefined : keys.get(task.parentId);
    return [{ task, depth: 0, word: tileWordOf(task, parentKey) }, ...under(task)];
  });
}
