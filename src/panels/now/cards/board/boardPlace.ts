import type { StoreValue } from '@ambrovex/contracts';
import { tagChipsOf } from '../../taskChips.ts';
import { type BoardRead, boardChipsOf } from './boardLanes.ts';
import { type BoardView, type PageKey, VIEWS } from './boardViews.ts';

/** Where the captain is on the board. The card keeps it, so that coming back finds the board as it was left. */
export interface Place {
  readonly query: string;
  /** Null for all projects. */
  readonly projectId: string | null;
  readonly tagId: string | null;
  readonly view: BoardView;
  readonly pages: Readonly<Partial<Record<PageKey, number>>>;
  readonly selectedTaskId: string | null;
  readonly scroll: { readonly top: number; readonly left: number };
  /** How many confirmations were answered. */
  readonly answered: number;
  /** The newest revision of the card whose ask was followed. */
  readonly heard: number | null;
}

export const FRESH_PLACE: Place = {
  query: '',
  projectId: null,
  tagId: null,
  view: 'board',
  pages: {},
  selectedTaskId: null,
  scroll: { top: 0, left: 0 },
  answered: 0,
  heard: null,
};

/** Longer words find nothing, and the card keeps only a little. */
export const QUERY_MAX_CHARS = 200;

/** The place that a card kept; what can't be read of it is as on a new board. */
export function placeOf(kept: StoreValue | undefined): Place {
  const { query, projectId, tagId, view, pages, selectedTaskId, scroll, answered, heard } = Object(kept);
  const { top, left } = Object(scroll);
  return {
    query: typeof query === 'string' ? query.slice(0, QUERY_MAX_CHARS) : FRESH_PLACE.query,
    projectId: textOf(projectId),
    tagId: textOf(tagId),
    view: VIEWS.find((one) => one === view) ?? FRESH_PLACE.view,
    pages: Object.fromEntries(Object.entries(Object(pages)).filter(([, page]) => isCount(page))),
    selectedTaskId: textOf(selectedTaskId),
    scroll: { top: isCount(top) ? top : 0, left: isCount(left) ? left : 0 },
    answered: isCount(answered) ? answered : 0,
    heard: isCount(heard) ? heard : null,
  };
}

/** The place with what can be chosen now: a project or a tag that isn't offered any more hides nothing. */
export function offeredPlace(place: Place, read: BoardRead): Place {
  const { query, view } = place;
  const projectId = boardChipsOf(read).some(({ id }) => id === place.projectId) ? place.projectId : null;
  const tags = view === 'tags' ? tagChipsOf(read, { query, projectId }) : [];
  const tagId = tags.some(({ tag }) => tag === place.tagId) ? place.tagId : null;
  return { ...place, projectId, tagId };
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && value >= 0;
}

function textOf(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
