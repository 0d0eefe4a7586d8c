import { nowGroupOf, nowPanelAllProjects, nowPanelAllTags, nowPanelNoTag } from '@ambrovex/contracts';
import { isClosed, type PanelProject, type PanelTaskBoard } from './taskBoard.ts';
import { NO_TAG, passesFilter, type TaskFilter } from './taskFilter.ts';

export interface ProjectChip {
  /** Null for all projects. */
  readonly id: string | null;
  readonly key: string;
}

/** The projects to choose from, once more than one has rows. */
export function projectChipsOf({ tasks, projects }: PanelTaskBoard): readonly ProjectChip[] {
  const listed = new Set(tasks.filter(nowGroupOf).map(({ projectId }) => projectId));
  const withRows = projects.filter(({ id }) => listed.has(id));
  if (withRows.length < 2) return [];
  return [{ id: null, key: nowPanelAllProjects() }, ...withRows.map(({ id, key }) => ({ id, key }))];
}

export interface TagChip {
  /** A tag's id or `NO_TAG`; null for all tags. */
  readonly tag: string | null;
  readonly name: string;
  /** How many open tasks it shows. */
  readonly count?: number;
}

/** The tags to choose from, while those of one project apply. */
export function tagChipsOf(board: PanelTaskBoard, filter: TaskFilter): readonly TagChip[] {
  const project = taggedProject(board, filter.projectId);
  if (!project) return [];
  const open = board.tasks.filter((task) => nowGroupOf(task) && !isClosed(task));
  const count = (tag: string) => open.filter((task) => passesFilter(task, { ...filter, tag })).length;
  return [
    { tag: null, name: nowPanelAllTags() },
    ...tagsByName(project).map(({ id, name }) => ({ tag: id, name, count: count(id) })),
    { tag: NO_TAG, name: nowPanelNoTag(), count: count(NO_TAG) },
  ];
}

/** The project whose tags apply: the one in focus, or the only one that has some. */
export function taggedProject(
  { projects }: Pick<PanelTaskBoard, 'projects'>,
  projectId: string | null,
): PanelProject | undefined {
  const tagged = projects.filter(({ id, tags }) => tags.length > 0 && [id, null].includes(projectId));
  return tagged.length === 1 ? tagged[0] : undefined;
}

export function tagsByName({ tags }: Pick<PanelProject, 'tags'>): PanelProject['tags'] {
  return tags.toSorted((one, other) => one.name.localeCompare(other.name, undefined, { numeric: true }));
}
