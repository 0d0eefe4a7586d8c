// Waits for the board's card.

import {
  foldForSearch,
  nowGroupOf,
  nowPanelBoardAllProjects,
  nowPanelBoardWordBlocked,
  nowPanelBoardWordFound,
  nowPanelBoardWordHeld,
  nowPanelBoardWordPart,
  nowPanelBoardWordUrgent,
  type ReadResult,
} from '@ambrovex/contracts';

export type PanelTaskBoard = ReadResult<'tasks.board'>;
export type PanelTaskRow = PanelTaskBoard['tasks'][number];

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

export interface BoardRead extends Pick<PanelTaskBoard, 'at'> {
  readonly tasks: readonly PanelTaskRow[];
  readonly projects: readonly PanelTaskBoard['projects'][number][];
  /** Closed work that the board no longer holds and that Find's words found. */
  readonly older?: readonly PanelTaskRow[];
}

export interface BoardFilter {
  readonly query: string;
  /** Null for all projects. */
  readonly projectId: string | null;
}

/** How long closed work has a lane. */
const RECENT_MS = 7 * 24 * 60 * 60_000;
const URGENT_PRIORITY = 0;

/** The lane of a task when the board was read, or none for what closed long ago and for what the steerwright settled. */
export function boardLaneOf(task: PanelTaskRow, at: number): BoardLane | undefined {
  const { status, kind, closedAt } = task;
  const group = nowGroupOf(task);
  if (status !== 'done' && status !== 'dropped') return group;
  if (group === 'waiting') return group;
  if (kind !== 'work' || closedAt === null || at - closedAt > RECENT_MS) return undefined;
  return status === 'done' ? 'landed' : 'dropped';
}

/** The tiles of each lane that has any, in the order of the lanes. */
export function boardTilesOf(read: BoardRead, filter: BoardFilter): BoardTiles {
  const words = foldForSearch(filter.query.trim());
  const isShown = ({ key, title, projectId }: PanelTaskRow) =>
    (filter.projectId === null || projectId === filter.projectId) &&
    (words === '' || foldForSearch(key).includes(words) || foldForSearch(title).includes(words));
  const shown = read.tasks.filter(isShown);
  const lanes = new Map<BoardLane | undefined, readonly PanelTaskRow[]>(
    Map.groupBy(shown, (task) => boardLaneOf(task, read.at)),
  );
  if (words !== '') {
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
      return inLane ? [[lane, nested(inLane.toSorted(ORDER[lane] ?? byPriority), keys)]] : [];
    }),
  );
}

/** A tile's one dim word. A part that stands alone is given its parent's key. */
export function tileWordOf(task: PanelTaskRow, parentKey?: string): string | undefined {
  const { flags, priority, status, foundOn } = task;
  if (flags.blocked) return nowPanelBoardWordBlocked();
  if (flags.held) return nowPanelBoardWordHeld();
  if (priority === URGENT_PRIORITY && status !== 'done') return nowPanelBoardWordUrgent();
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
  return chips.length < 2 ? [] : [{ id: null, label: nowPanelBoardAllProjects() }, ...chips];
}

function isClosedWork({ status, kind }: PanelTaskRow): boolean {
  return kind === 'work' && (status === 'done' || status === 'dropped');
}

type Order = (one: PanelTaskRow, other: PanelTaskRow) => number;

const byPriority: Order = (one, other) =>
  one.priority - other.priority || one.createdAt - other.createdAt || byId(one, other);
const byClose: Order = (one, other) => (other.closedAt ?? 0) - (one.closedAt ?? 0) || byId(one, other);
const ORDER: Readonly<Partial<Record<BoardLane, Order>>> = {
  landed: byClose,
  dropped: byClose,
  earlier: byClose,
};

function byId(one: PanelTaskRow, other: PanelTaskRow): number {
  return one.id < other.id ? -1 : 1;
}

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
