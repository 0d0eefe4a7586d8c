import type { ReadResult, StoreValue } from '@ambrovex/contracts';
import { type Camera, HOME_CAMERA } from './camera.ts';

export const TABS = ['graph', 'concepts', 'findings', 'directions'] as const;
export type Tab = (typeof TABS)[number];
export type List = Exclude<Tab, 'graph'>;

/** What the inspector shows. A finding is the connection "claim:" and its id, whether it ties concepts or not. */
export interface Selection {
  readonly kind: 'concept' | 'connection' | 'direction';
  readonly id: string;
  /** An earlier one, where the entry is shown as some work read it. */
  readonly revision?: number;
}

/** Where the captain is in the browser. Its card keeps it, so that coming back finds everything as it was left. */
export interface Place {
  /** The collection. */
  readonly scope: string;
  readonly tab: Tab;
  readonly selection: Selection | null;
  readonly query: string;
  readonly pages: Readonly<Record<List, number>>;
  /** The inspector was gone into: in a narrow card it stands in the place of the list. */
  readonly detail: boolean;
  /** The newest revision of the card whose ask was followed. */
  readonly heard: number | null;
}

/** The captain's own collection. */
export const OWN_SCOPE = 'captain';
export const FIRST_PAGES: Place['pages'] = { concepts: 0, findings: 0, directions: 0 };
export const FRESH_PLACE: Place = {
  scope: OWN_SCOPE,
  tab: 'graph',
  selection: null,
  query: '',
  pages: FIRST_PAGES,
  detail: false,
  heard: null,
};

const CLAIM = 'claim:';
const KINDS = ['concept', 'connection', 'direction'] as const;
export const QUERY_MAX_CHARS = 200;

/** An entry by its id: findings begin with "f-". */
export function entrySelection(id: string, revision?: number): Selection {
  const shown = revision === undefined ? {} : { revision };
  return id.startsWith('f-')
    ? { kind: 'connection', id: `${CLAIM}${id}`, ...shown }
    : { kind: 'concept', id, ...shown };
}

/** The entry that a selection shows; none for a direction, and for a link between two concepts. */
export function entryIdOf({ kind, id }: Selection): string | undefined {
  if (kind === 'concept') return id;
  return kind === 'connection' && id.startsWith(CLAIM) ? id.slice(CLAIM.length) : undefined;
}

export function isSelected(selection: Selection | null, { kind, id }: Selection): boolean {
  return selection?.kind === kind && selection.id === id;
}

/** The concept that is lit in the graph: the chosen one, or the first end of the chosen connection. */
export function litConcept(
  selection: Selection | null,
  connections: readonly Connection[],
): string | undefined {
  if (selection?.kind === 'concept') return selection.id;
  return connections.find(({ id }) => id === selection?.id)?.from.id;
}

type Graph = Extract<ReadResult<'knowledge.graph'>, { readonly state: 'ready' }>;
export type Connection = Graph['connections'][number];

/** As far as it says where there are directions. */
interface Directed {
  readonly scope: string;
  readonly directions: number;
}

/**
 * Where the browser goes when it is asked for something, by the data that its card is given. Most directions hold for one
 * project, so they are looked for in each collection.
 */
export function askedPlace(
  place: Place,
  data: StoreValue | undefined,
  collections: readonly Directed[] = [],
): Place {
  const { tab, scope, entry, revision, direction } = Object(data);
  const asked = TABS.find((one) => one === tab);
  const selection: Selection | undefined =
    typeof entry === 'string'
      ? entrySelection(entry, typeof revision === 'number' ? revision : undefined)
      : typeof direction === 'string'
        ? { kind: 'direction', id: direction }
        : undefined;
  const directed = asked === 'directions' && collections.find(({ directions }) => directions > 0);
  const next = typeof scope === 'string' ? scope : directed ? directed.scope : OWN_SCOPE;
  const moved = next === place.scope ? place : { ...FRESH_PLACE, heard: place.heard, scope: next };
  const shown = asked ?? (selection?.kind === 'direction' ? 'directions' : moved.tab);
  const turned = selection && selection.kind !== 'direction' && shown === 'directions' ? 'graph' : shown;
  return {
    ...moved,
    tab: turned,
    // What was looked for in one list would hide what another is opened for.
    ...(turned !== moved.tab && { query: '', pages: FIRST_PAGES }),
    detail: selection !== undefined,
    ...(selection && { selection }),
  };
}

/** The place that a card kept; what can't be read of it is as in a new browser. */
export function placeOf(kept: StoreValue | undefined): Place {
  const { scope, tab, selection, query, pages, detail, heard } = Object(kept);
  const { kind, id, revision } = Object(selection);
  const known = KINDS.find((one) => one === kind);
  const pageOf = (list: List) => (isCount(pages?.[list]) ? pages[list] : 0);
  return {
    scope: typeof scope === 'string' ? scope : OWN_SCOPE,
    tab: TABS.find((one) => one === tab) ?? FRESH_PLACE.tab,
    selection:
      known && typeof id === 'string' ? { kind: known, id, ...(isCount(revision) && { revision }) } : null,
    query: typeof query === 'string' ? query.slice(0, QUERY_MAX_CHARS) : '',
    pages: { concepts: pageOf('concepts'), findings: pageOf('findings'), directions: pageOf('directions') },
    detail: detail === true,
    heard: isCount(heard) ? heard : null,
  };
}

export function cameraOf(kept: StoreValue | undefined): Camera {
  const { orbit, pitch, zoom } = Object(Object(kept).camera);
  return [orbit, pitch, zoom].every(Number.isFinite) ? { orbit, pitch, zoom } : HOME_CAMERA;
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && value >= 0;
}
