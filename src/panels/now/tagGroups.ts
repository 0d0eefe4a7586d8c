import { nowPanelNoTag } from '@ambrovex/contracts';
import type { PanelProject } from './taskBoard.ts';
import { tagsByName } from './taskChips.ts';
import { hasTag, NO_TAG } from './taskFilter.ts';
import type { TaskGroup, TaskRow, TaskRows } from './taskRows.ts';

export type TagGroupKey = `tag:${string}`;

export interface TagGroup {
  readonly group: TagGroupKey;
  readonly name: string;
  readonly rows: readonly TaskRow[];
}

/** The groups whose rows are sorted by their tags. */
const TAGGED = ['waiting', 'working', 'queued', 'backlog'] as const satisfies readonly TaskGroup[];

/** The rows that nobody finished or pinned, by the tags of their project. One with two tags stands under both. */
export function tagGroupsOf(rows: TaskRows, project: Pick<PanelProject, 'tags'>): readonly TagGroup[] {
  const sorted = TAGGED.flatMap((group) => rows.get(group) ?? []);
  return [...tagsByName(project), { id: NO_TAG, name: nowPanelNoTag() }].flatMap(({ id, name }) => {
    const tagged = nestedAnew(sorted.filter(({ task }) => hasTag(task, id)));
    return tagged.length > 0 ? [{ group: `tag:${id}` as const, name, rows: tagged }] : [];
  });
}

/** A part whose parent isn't among the rows stands at the top. */
function nestedAnew(rows: readonly TaskRow[]): readonly TaskRow[] {
  const depths = new Map<string, number>();
  return rows.map((row) => {
    const above = row.depth > 0 ? depths.get(row.task.parentId ?? '') : undefined;
    const depth = above === undefined ? 0 : above + 1;
    depths.set(row.task.id, depth);
    return depth === row.depth ? row : { ...row, depth };
  });
}
