import type { TagGroup, TagGroupKey } from './tagGroups.ts';
import { GROUPS, type TaskGroup, type TaskRow, type TaskRows } from './taskRows.ts';

export type ListedGroupKey = TaskGroup | TagGroupKey;

/** A group as the list draws it. */
export interface ListedGroup {
  readonly group: ListedGroupKey;
  readonly open: boolean;
  /** Its header opens and closes it. */
  readonly collapsible: boolean;
  readonly taskIds: readonly string[];
  /** What it still lists while it is closed. */
  readonly foldedTaskIds?: readonly string[];
}

type IsOpen = (group: ListedGroupKey) => boolean;

/** What the captain looks at all day stays in view. */
const COLLAPSIBLE: ReadonlySet<TaskGroup> = new Set<TaskGroup>(['queued', 'backlog', 'landed']);

export function byStatusGroupsOf(byStatus: TaskRows, isOpen: IsOpen): readonly ListedGroup[] {
  return GROUPS.flatMap((group) => statusGroup(group, byStatus, isOpen));
}

/** Pinned, the tags, Done and what was found of earlier days. A closed tag goes on listing what waits on the captain. */
export function byTagGroupsOf(
  byStatus: TaskRows,
  tagGroups: readonly TagGroup[],
  isOpen: IsOpen,
): readonly ListedGroup[] {
  const status = (group: TaskGroup) => statusGroup(group, byStatus, isOpen);
  return [
    ...status('pinned'),
    ...tagGroups.map(({ group, rows }) => ({
      group,
      open: isOpen(group),
      collapsible: true,
      taskIds: idsOf(rows),
      foldedTaskIds: idsOf(rows.filter((row) => row.group === 'waiting')),
    })),
    ...status('landed'),
    ...status('earlier'),
  ];
}

/** The tasks of a group that are drawn now. */
export function shownTaskIds({ open, taskIds, foldedTaskIds = [] }: ListedGroup): readonly string[] {
  return open ? taskIds : foldedTaskIds;
}

function statusGroup(group: TaskGroup, byStatus: TaskRows, isOpen: IsOpen): readonly ListedGroup[] {
  const rows = byStatus.get(group);
  if (!rows) return [];
  const collapsible = COLLAPSIBLE.has(group);
  return [{ group, open: !collapsible || isOpen(group), collapsible, taskIds: idsOf(rows) }];
}

function idsOf(rows: readonly TaskRow[]): readonly string[] {
  return rows.map(({ task }) => task.id);
}
