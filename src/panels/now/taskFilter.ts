import { foldForSearch } from '@ambrovex/contracts';
import type { PanelTaskRow } from './taskBoard.ts';

/** In place of a tag's id: the tasks without one. */
export const NO_TAG = 'none';

export interface TaskFilter {
  readonly query: string;
  /** Null for all projects. */
  readonly projectId: string | null;
  /** A tag's id or `NO_TAG`; null for all tasks. */
  readonly tag?: string | null;
}

export function passesFilter(task: PanelTaskRow, { query, projectId, tag = null }: TaskFilter): boolean {
  return (
    (projectId === null || task.projectId === projectId) &&
    (tag === null || hasTag(task, tag)) &&
    holdsWords(task, query)
  );
}

export function hasTag({ tags = [] }: Pick<PanelTaskRow, 'tags'>, tag: string): boolean {
  return tag === NO_TAG ? tags.length === 0 : tags.some(({ id }) => id === tag);
}

/** Whether a task's key or title holds the words, whatever their case and the shape of their quotes. */
export function holdsWords({ key, title }: Pick<PanelTaskRow, 'key' | 'title'>, query: string): boolean {
  const words = foldForSearch(query.trim());
  return words === '' || foldForSearch(key).includes(words) || foldForSearch(title).includes(words);
}
