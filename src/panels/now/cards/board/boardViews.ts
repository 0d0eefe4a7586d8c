import {
  nowPanelBoardLaneBacklog,
  nowPanelBoardLaneDropped,
  nowPanelBoardLaneEarlier,
  nowPanelBoardLaneLanded,
  nowPanelBoardLaneQueued,
  nowPanelBoardLaneWaiting,
  nowPanelBoardLaneWorking,
  nowPanelBoardViewBoard,
  nowPanelBoardViewTags,
} from '@ambrovex/contracts';
import type { BoardLane, BoardRead, BoardTile, BoardTiles } from './boardLanes.ts';

/** The views of the board, in the order of their tabs. */
export const VIEWS = ['board', 'backlog', 'landed', 'waiting', 'dropped', 'earlier', 'tags'] as const;
export type BoardView = (typeof VIEWS)[number];

/** The lanes that stand beside each other in the Board view: the work that isn't done. */
export const COLUMNS = ['backlog', 'queued', 'working'] as const satisfies readonly BoardLane[];

/** The lanes of all that isn't done. */
export const OPEN_LANES = ['waiting', ...COLUMNS] as const satisfies readonly BoardLane[];

/** What a page is kept for. The Board's Backlog column turns apart from the Backlog list. */
export type PageKey = BoardLane | 'board-backlog';

/** How many tiles a page holds. */
const COLUMN_PAGE = 12;
const LIST_PAGE = 4 * COLUMN_PAGE;
const BAND_PAGE = 6;

export const LANE_NAMES: Readonly<Record<BoardLane, () => string>> = {
  waiting: nowPanelBoardLaneWaiting,
  backlog: nowPanelBoardLaneBacklog,
  queued: nowPanelBoardLaneQueued,
  working: nowPanelBoardLaneWorking,
  landed: nowPanelBoardLaneLanded,
  dropped: nowPanelBoardLaneDropped,
  earlier: nowPanelBoardLaneEarlier,
};

export function viewName(view: BoardView): string {
  if (view === 'board') return nowPanelBoardViewBoard();
  return view === 'tags' ? nowPanelBoardViewTags() : LANE_NAMES[view]();
}

/** A lane as it is drawn: a page of its tiles. */
export interface DrawnLane {
  readonly key: PageKey;
  readonly lane: BoardLane;
  /** What stands above the view, side by side. */
  readonly isBand: boolean;
  /** All its tiles, on every page: the walk that the keys take. */
  readonly tiles: readonly BoardTile[];
  readonly size: number;
  readonly page: BoardPage;
}

export interface BoardPage {
  /** From 0. */
  readonly page: number;
  readonly pages: number;
}

/**
 * What a view draws: the work that waits on the captain first, then its columns or its one list. By tag shows the columns,
 * too, of the tag's tasks.
 */
export function drawnLanes(
  view: BoardView,
  tiles: BoardTiles,
  pages: Readonly<Partial<Record<PageKey, number>>>,
): readonly DrawnLane[] {
  const drawn = (lane: BoardLane, size: number, key: PageKey = lane): DrawnLane => {
    const own = tiles.get(lane) ?? [];
    return {
      key,
      lane,
      isBand: size === BAND_PAGE,
      tiles: own,
      size,
      page: pageOf(own.length, size, pages[key]),
    };
  };
  const band = view !== 'waiting' && tiles.has('waiting') ? [drawn('waiting', BAND_PAGE)] : [];
  if (view !== 'board' && view !== 'tags') return [...band, drawn(view, LIST_PAGE)];
  return [
    ...band,
    ...COLUMNS.map((lane) => drawn(lane, COLUMN_PAGE, lane === 'backlog' ? 'board-backlog' : lane)),
  ];
}

/** The views to choose from: Earlier matches while Find has words, and By tag once a project has tags. */
export function offeredViews(
  { projects }: Pick<BoardRead, 'projects'>,
  { query, view }: { readonly query: string; readonly view: BoardView },
): readonly BoardView[] {
  const isOffered: Readonly<Partial<Record<BoardView, boolean>>> = {
    earlier: query.trim() !== '',
    tags: projects.some(({ tags }) => tags.length > 0),
  };
  return VIEWS.filter((each) => each === view || (isOffered[each] ?? true));
}

/** How many tasks a view has on all its pages. */
export function viewCount(view: BoardView, tiles: BoardTiles): number {
  const lanes = view === 'board' || view === 'tags' ? COLUMNS : [view];
  return lanes.reduce((sum, lane) => sum + (tiles.get(lane)?.length ?? 0), 0);
}

export function shownTiles({ tiles, size, page }: DrawnLane): readonly BoardTile[] {
  return tiles.slice(page.page * size, (page.page + 1) * size);
}

/** The page that holds a task, where a drawn lane has it. */
export function turnTo(
  lanes: readonly DrawnLane[],
  taskId: string,
): { readonly key: PageKey; readonly page: number } | undefined {
  for (const { key, tiles, size } of lanes) {
    const place = tiles.findIndex(({ task }) => task.id === taskId);
    if (place >= 0) return { key, page: Math.floor(place / size) };
  }
  return undefined;
}

export interface TilePlace {
  readonly taskId: string;
  readonly key: PageKey;
  /** Its place in the whole lane. */
  readonly index: number;
}

/**
 * The task that takes the focus from one that had it: itself while it is shown, else what now stands in its place, or last
 * in its lane. None where that lane isn't drawn any more.
 */
export function nearestTo(
  lanes: readonly DrawnLane[],
  { taskId, key, index }: TilePlace,
): string | undefined {
  if (lanes.some((lane) => shownTiles(lane).some(({ task }) => task.id === taskId))) return taskId;
  const tiles = lanes.find((lane) => lane.key === key)?.tiles ?? [];
  return (tiles[index] ?? tiles.at(-1))?.task.id;
}

/** The first task of the view, as the eye reads it: where the keyboard comes in. */
export function firstTask(lanes: readonly DrawnLane[]): string | undefined {
  const band = lanes.filter(({ isBand }) => isBand);
  return [...band, ...lanes].flatMap((lane) => shownTiles(lane).slice(0, 1))[0]?.task.id;
}

function pageOf(count: number, size: number, page = 0): BoardPage {
  const pages = Math.max(1, Math.ceil(count / size));
  return { page: Math.min(Math.max(page, 0), pages - 1), pages };
}
