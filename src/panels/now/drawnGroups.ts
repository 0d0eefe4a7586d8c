import {
  byStatusGroupsOf,
  byTagGroupsOf,
  type ListedGroup,
  type ListedGroupKey,
  shownTaskIds,
} from './listedGroups.ts';
import { tagGroupsOf } from './tagGroups.ts';
import { leftOutDone, type PanelTaskBoard, type PanelTaskRow } from './taskBoard.ts';
import { taggedProject } from './taskChips.ts';
import type { TaskFilter } from './taskFilter.ts';
import { earlierRowsOf, rowsOf, type TaskGroup, type TaskRow } from './taskRows.ts';
import { GROUP_WORDS } from './taskWords.ts';

export interface DrawnRow extends TaskRow {
  /** Whether rows list under it, and whether those are folded away. */
  readonly fold?: 'open' | 'folded';
}

export interface DrawnGroup extends Pick<ListedGroup, 'group' | 'open' | 'collapsible'> {
  readonly name: string;
  readonly count: number;
  /** It holds a filing of a crewmate's that the captain hasn't opened. */
  readonly isNew: boolean;
  readonly rows: readonly DrawnRow[];
}

/** What the captain chose for the list, which stays over restarts. */
export interface ListLook {
  /** The groups whose header was pressed, and how they were left. */
  readonly open: Readonly<Record<string, boolean>>;
  /** The tasks whose parts are folded away. */
  readonly folded: readonly string[];
  readonly byTag: boolean;
}

export const FIRST_LOOK: ListLook = { open: {}, folded: [], byTag: false };
/** Work for later and finished work wait behind their headers until somebody looks for them. */
const CLOSED_AT_FIRST: ReadonlySet<ListedGroupKey> = new Set<ListedGroupKey>(['backlog', 'landed']);

export function isGroupOpen({ open }: Pick<ListLook, 'open'>, group: ListedGroupKey): boolean {
  return open[group] ?? !CLOSED_AT_FIRST.has(group);
}

/** The whole list as it is drawn. A search opens every group and every tree, and they stay open: what it finds is in view. */
export function drawnGroupsOf(
  board: PanelTaskBoard,
  older: readonly PanelTaskRow[],
  filter: TaskFilter,
  look: ListLook,
): readonly DrawnGroup[] {
  const isSearching = filter.query.trim() !== '';
  const found = rowsOf(board, filter);
  const earlier = isSearching ? earlierRowsOf([...older, ...board.tasks], found, filter) : [];
  const rows = earlier.length > 0 ? new Map([...found, ['earlier' as const, earlier]]) : found;
  const project = look.byTag ? taggedProject(board, filter.projectId) : undefined;
  const tagGroups = project ? tagGroupsOf(rows, project) : [];
  const isOpen = (group: ListedGroupKey) => isSearching || isGroupOpen(look, group);
  const listed = project ? byTagGroupsOf(rows, tagGroups, isOpen) : byStatusGroupsOf(rows, isOpen);
  const folded = new Set(look.folded);
  const leftOut = isSearching || filter.tag ? 0 : leftOutDone(board, filter.projectId);

  return listed.map((each) => {
    const { group, open, collapsible, taskIds } = each;
    const tagged = tagGroups.find((one) => one.group === group);
    const all = tagged?.rows ?? rows.get(group as TaskGroup) ?? [];
    const shown = new Set(shownTaskIds(each));
    return {
      ...{ group, open, collapsible: collapsible && !isSearching },
      name: tagged?.name ?? GROUP_WORDS[group as TaskGroup](),
      count: taskIds.length + (group === 'landed' ? leftOut : 0),
      isNew: all.some(({ task }) => task.filingNew === true),
      rows: isSearching
        ? all
        : withFolds(
            all.filter(({ task }) => shown.has(task.id)),
            folded,
          ),
    };
  });
}

/** Marks the rows that others list under, without those that are folded away. */
function withFolds(rows: readonly TaskRow[], folded: ReadonlySet<string>): readonly DrawnRow[] {
  const drawn: DrawnRow[] = [];
  let foldedAt = Number.POSITIVE_INFINITY;
  for (const [place, row] of rows.entries()) {
    if (row.depth > foldedAt) continue;
    foldedAt = Number.POSITIVE_INFINITY;
    const hasRows = (rows[place + 1]?.depth ?? 0) > row.depth;
    const isFolded = hasRows && folded.has(row.task.id);
    if (isFolded) foldedAt = row.depth;
    drawn.push(hasRows ? { ...row, fold: isFolded ? 'folded' : 'open' } : row);
  }
  return drawn;
}
