/*
 * Answers read requests on the knowledge collection: what there is, the graph, pages of rows,
 * single entries and directions, references and a task's uses. The read methods do their store
 * work inside `answered`, which gets the store from the home and turns a store that can't be read
 * into an 'unavailable' answer. A scope asked for is first widened by `#scopes` to the projects
 * that read as one with it, and an entry asked for by id has to pass `#readable`. The window
 * caches nothing, so each call reads the store again. `entry` alone is asynchronous, because it
 * checks the sources once the store has been read.
 */
import { givenFields } from '../../shared/common/givenFields.ts';
import {
  type KnowledgeSource,
  type KnowledgeStanding,
  PRIVATE_SCOPE,
  standingOf,
} from '../../shared/records/knowledge.ts';
import type { KnowledgeArguments } from '../../shared/records/knowledgeArguments.ts';
import { KNOWLEDGE_TASK_USES, type KnowledgeUses } from '../../shared/records/knowledgeUses.ts';
import {
  KNOWLEDGE_LIST_PAGE,
  type KnowledgeCollections,
  type KnowledgeConcepts,
  type KnowledgeConnection,
  type KnowledgeDirectionChanged,
  type KnowledgeDirectionRead,
  type KnowledgeDirections,
  type KnowledgeEntryRead,
  type KnowledgeFindings,
  type KnowledgeGraph,
  type KnowledgeRef,
  type KnowledgeRefs,
  type SourceCheck,
} from '../../shared/records/knowledgeView.ts';
import { foldForSearch } from '../../shared/words/searchText.ts';
import type { StandingDirection } from './directionStore.ts';
import type { KnowledgeHome } from './knowledgeHome.ts';
import { type KnowledgeEntry, type KnowledgeStore, KnowledgeUnavailableError } from './knowledgeStore.ts';
import { bareDirectionId } from './standingDirections.ts';

/**
 * Taken from one answer type but returned by `answered` for all reads, so the other answer types
 * need an 'unavailable' member that this one fits.
 */
type Unavailable = Extract<KnowledgeGraph, { readonly state: 'unavailable' }>;
type Ready<Read> = Extract<Read, { readonly state: 'ready' }>;
type Named = Ready<KnowledgeGraph>['concepts'][number];

/** What windows read of the collection. What can't be read is answered as such, never as empty. */
export class KnowledgeWindow {
  readonly #home: KnowledgeHome;
  /**
   * Called once for each source of an entry that is read, after the store work is over.
   */
  readonly #check: (source: KnowledgeSource) => Promise<SourceCheck>;

  constructor(home: KnowledgeHome, check: (source: KnowledgeSource) => Promise<SourceCheck>) {
    this.#home = home;
    this.#check = check;
  }

  collections(): KnowledgeCollections {
    return answered((): Ready<KnowledgeCollections> => {
      const home = this.#home;
      // Projects that read as one share the first scope of their list as key, so they end up as
      // one row. If `together` gives ['a', 'b'] for both a and b, the map holds the single key
      // 'a', and its row sums both. A project with an empty list falls back to its own id.
      const groups = new Map(
        home.projects().map(({ id }) => [home.together(id)[0] ?? id, home.together(id)]),
      );
      // Equal names are ordered by scope, so the order doesn't hang on how the home lists its
      // projects.
      const projects = [...groups]
        .map(([scope, together]) => ({ scope, together, name: home.nameOf(scope) }))
        .toSorted((one, other) => one.name.localeCompare(other.name) || (one.scope < other.scope ? -1 : 1));
      const all = [{ scope: PRIVATE_SCOPE, together: [PRIVATE_SCOPE], name: '' }, ...projects];
      const store = home.store();
      // The store is asked once for all scopes, and the rows are then summed from that in memory.
      const scopes = all.flatMap(({ together }) => together);
      const counts = store.countsByKind(scopes);
      const directions = Map.groupBy(store.directions.list(scopes), ({ scope }) => scope);
      // A scope with no count adds 0: with 3 concepts in 'a' and no count for 'b', the row of both
      // shows 3.
      const sum = (of: readonly string[], count: (scope: string) => number | undefined) =>
        of.reduce((total, scope) => total + (count(scope) ?? 0), 0);
      return {
        state: 'ready',
        collections: all.map(({ scope, together, name }) => ({
          ...{ scope, name, private: scope === PRIVATE_SCOPE },
          concepts: sum(together, (one) => counts.get(one)?.concept),
          findings: sum(together, (one) => counts.get(one)?.finding),
          directions: sum(together, (one) => directions.get(one)?.length),
        })),
      };
    }, this.#home);
  }

  graph({ scope }: KnowledgeArguments<'graph'>): KnowledgeGraph {
    return answered((store): Ready<KnowledgeGraph> => {
      const scopes = this.#scopes(scope);
      const concepts = store.listed(scopes, 'concept');
      const nodes = new Map(concepts.map((concept) => [concept.id, named(concept)]));
      // Findings add no nodes of their own. They come in for the claims they make between two
      // concepts.
      const entries = [...concepts, ...store.listed(scopes, 'finding')];
      // Ends are looked up among the concepts just listed, so a link to a concept outside these
      // scopes is dropped and no connection points at a node that the answer lacks.
      const connections = entries.flatMap((entry) => connectionsOf(entry, (id) => nodes.get(id)));
      return { state: 'ready', concepts: [...nodes.values()], connections };
    }, this.#home);
  }

  concepts({ scope, page, query }: KnowledgeArguments<'concepts'>): KnowledgeConcepts {
    return answered((store): Ready<KnowledgeConcepts> => {
      const { entries, ...place } = this.#page(store, scope, 'concept', page, query);
      // A body with a title is a concept's. The test narrows the type, and the empty array drops a
      // row of the other kind.
      const rows = entries.flatMap(({ id, body }) =>
        'title' in body
          ? {
              ...{ id, title: body.title, explanation: body.explanation },
              findings: store.countNaming(id, 'finding'),
            }
          : [],
      );
      return { state: 'ready', rows, ...place };
    }, this.#home);
  }

  findings({ scope, page, query }: KnowledgeArguments<'findings'>): KnowledgeFindings {
    return answered((store): Ready<KnowledgeFindings> => {
      const { entries, ...place } = this.#page(store, scope, 'finding', page, query);
      const rows = entries.flatMap(({ id, body }) =>
        'title' in body
          ? []
          : { ...{ id, statement: body.statement, basis: body.basis }, standing: standingOf(body) },
      );
      return { state: 'ready', rows, ...place };
    }, this.#home);
  }

  directions({ scope, page, query = '' }: KnowledgeArguments<'directions'> = {}): KnowledgeDirections {
    return answered((store): Ready<KnowledgeDirections> => {
      const all = [PRIVATE_SCOPE, ...this.#home.projects().map(({ id }) => id)];
      // Without a scope this goes through the private collection and each project. The filter runs
      // before any paging, so `total` counts the matches and not all directions. Text and query
      // are folded alike, or the two could differ in form and miss each other.
      const rows = store.directions
        .list(scope === undefined ? all : this.#scopes(scope))
        .filter(({ text }) => foldForSearch(text).includes(foldForSearch(query.trim())))
        .map((direction) => this.#directionRow(direction));
      // Without a scope all matches come back at once as page 0, and an asked page is ignored;
      // with one, the rows are cut to a page.
      return {
        state: 'ready',
        ...(scope === undefined ? { rows, total: rows.length, page: 0 } : pageOf(rows, page)),
      };
    }, this.#home);
  }

  direction({ id }: KnowledgeArguments<'direction'>): KnowledgeDirectionRead {
    return answered((store): Ready<KnowledgeDirectionRead> => {
      const direction = store.directions.get(bareDirectionId(id));
      // An id that isn't there is a ready answer with null, which callers can tell from a store
      // that can't be read.
      if (!direction) return { state: 'ready', direction: null };
      const revisions = store.directions
        .revisions(direction.id)
        .map(({ updatedAt: at, ...revision }) => ({ ...revision, at }));
      return { state: 'ready', direction: { ...this.changed(direction), revisions } };
    }, this.#home);
  }

  /** A direction as its change is answered. */
  changed(direction: StandingDirection): KnowledgeDirectionChanged {
    const { retired, origin, updatedAt } = direction;
    return { ...this.#directionRow(direction), retired, origin, updatedAt };
  }

  async entry({ id, revision }: KnowledgeArguments<'entry'>): Promise<KnowledgeEntryRead> {
    const read = answered((store): Ready<KnowledgeEntryRead> & { sources: readonly KnowledgeSource[] } => {
      const latest = this.#readable(store, id);
      // Whether the entry may be read is decided on its latest state, even when an older revision
      // is asked for. A revision that isn't there gives the same null answer as an unknown id.
      const entry = latest && (revision === undefined ? latest : store.revision(id, revision));
      if (!latest || !entry) return { state: 'ready', entry: null, sources: [] };
      const nodeOf = (of: string) => {
        const concept = store.entry(of);
        return concept && named(concept);
      };
      const { scope, createdAt, updatedAt } = entry;
      // Title and dates come from the revision asked for, `latest` and `retired` from the newest:
      // revision 2 of an entry now retired at 5 shows 2, 5 and retired. The entry's own
      // connections all stay. Those of other entries stay only where they touch this id, so a
      // concept that links to this one and to a third adds just the first link. The test on `one
      // === entry` matters for findings, whose claim runs between two concepts and so never
      // carries the finding's id at an end. `sources` is filled in at the end of the method.
      const fields = {
        ...{ id, scope, scopeName: this.#home.nameOf(scope), title: titleOf(entry) },
        ...{ revision: entry.revision, latest: latest.revision, retired: latest.lifecycle === 'retired' },
        ...{ createdAt, updatedAt, sources: [] },
        connections: [
          entry,
          ...store.naming(id, 'concept'),
          ...(entry.kind === 'concept' ? store.naming(id, 'finding') : []),
        ].flatMap((one) =>
          connectionsOf(one, nodeOf).filter(
            ({ from, to }) => one === entry || from.id === id || to.id === id,
          ),
        ),
      };
      // Evidence is read for the revision shown, not for the latest.
      const sources = store.sources(id, entry.revision);
      if (entry.kind === 'concept') {
        const { aliases, explanation } = entry.body;
        const findings = store
          .naming(id, 'finding')
          .flatMap((finding) =>
            finding.kind === 'finding' ? { ...named(finding), standing: standingOf(finding.body) } : [],
          );
        return {
          state: 'ready',
          entry: { kind: 'concept', ...fields, aliases, explanation, findings },
          sources,
        };
      }
      const { basis, conditions, about, assessments } = entry.body;
      return {
        state: 'ready',
        entry: {
          ...{ kind: 'finding', ...fields, basis, ...givenFields({ conditions }), assessments },
          about: about.flatMap((concept) => nodeOf(concept) ?? []),
          standing: standingOf(entry.body),
        },
        sources,
      };
    }, this.#home);
    // Neither answer has sources to check, so both go back as they are.
    if (read.state === 'unavailable' || read.entry === null) return read;
    // The checks run side by side and the sources keep their order. This is outside `answered`, so
    // a check that rejects makes the whole read reject instead of answering 'unavailable'.
    const sources = await Promise.all(
      read.sources.map(async (source) => {
        // Fields are picked by name, so a field added to the source record doesn't reach windows
        // until it is listed here.
        const { id: sourceId, kind, origin, text, capturedAt } = source;
        return { id: sourceId, kind, origin, text, capturedAt, check: await this.#check(source) };
      }),
    );
    return { state: 'ready', entry: { ...read.entry, sources } };
  }

  refs({ ids }: KnowledgeArguments<'refs'>): KnowledgeRefs {
    return answered((store): Ready<KnowledgeRefs> => {
      // Each id is answered once, in the order first asked. One that can't be read is left out, so
      // the answer may be shorter than the list: c-1, c-1 and an unreadable c-9 give one
      // reference.
      const refs = [...new Set(ids)].flatMap((id) => {
        const entry = this.#readable(store, id);
        return entry ? refOf(entry) : [];
      });
      return { state: 'ready', refs };
    }, this.#home);
  }

  uses({ task }: KnowledgeArguments<'uses'>): KnowledgeUses {
    return answered((store): Extract<KnowledgeUses, { readonly state: 'ready' }> => {
      const uses = store.uses(task).flatMap(({ entry: id, revision, at }) => {
        // The entry must be readable now, but kind and title come from the revision that the task
        // used, so a later change of title doesn't show here.
        const entry = this.#readable(store, id) && store.revision(id, revision);
        return entry ? { id, kind: entry.kind, revision, title: titleOf(entry), at } : [];
      });
      // The total is taken before the cut and counts the uses that can still be read.
      return { state: 'ready', uses: uses.slice(0, KNOWLEDGE_TASK_USES), total: uses.length };
    }, this.#home);
  }

  #page(
    store: KnowledgeStore,
    scope: string,
    kind: KnowledgeEntry['kind'],
    asked: number | undefined,
    query: string | undefined,
  ) {
    const scopes = this.#scopes(scope);
    // The count comes first, since the page has to be brought within range before its offset is
    // worked out. Count and list take the same scopes and query, or total and rows would disagree.
    const total = store.countListed(scopes, kind, query);
    const page = pageWithin(total, asked);
    const from = page * KNOWLEDGE_LIST_PAGE;
    return { entries: store.listed(scopes, kind, KNOWLEDGE_LIST_PAGE, { query, from }), total, page };
  }

  /** What a collection holds, with that of the projects which read as one with it. */
  #scopes(scope: string): readonly string[] {
    if (scope === PRIVATE_SCOPE) return [scope];
    // An unknown project gives an empty list instead of an error, and `#readable` takes that as
    // not readable.
    return this.#home.projects().some(({ id }) => id === scope) ? this.#home.together(scope) : [];
  }

  #readable(store: KnowledgeStore, id: string): KnowledgeEntry | undefined {
    const entry = store.entry(id);
    return entry && this.#scopes(entry.scope).length > 0 ? entry : undefined;
  }

  #directionRow({ id, scope, revision, text, heard }: StandingDirection) {
    return { id, scope, scopeName: this.#home.nameOf(scope), revision, text, ...givenFields({ heard }) };
  }
}

/** The rows of a page, and the page that it came to: the last one stands for all after it. */
export function pageOf<Row>(
  rows: readonly Row[],
  asked?: number,
): { readonly rows: Row[]; readonly total: number; readonly page: number } {
  const page = pageWithin(rows.length, asked);
  const from = page * KNOWLEDGE_LIST_PAGE;
  return { rows: rows.slice(from, from + KNOWLEDGE_LIST_PAGE), total: rows.length, page };
}

/**
 * Brings an asked page into the range from 0 to the last one. If a page held 20 rows, 45 rows
 * would make the last page ceil(2.25) - 1 = 2, so asking for 7 gives 2 and asking for -1 gives 0.
 * With no rows the sum is -1, which the outer `max` lifts to 0.
 */
function pageWithin(total: number, asked = 0): number {
  const last = Math.max(0, Math.ceil(total / KNOWLEDGE_LIST_PAGE) - 1);
  return Math.min(Math.max(asked, 0), last);
}

/**
 * Findings have no title, so their statement stands in. This rests on finding bodies having no
 * `title` field.
 */
export function titleOf({ body }: Pick<KnowledgeEntry, 'body'>): string {
  return 'title' in body ? body.title : body.statement;
}

export function standingOfEntry(entry: KnowledgeEntry): KnowledgeStanding | undefined {
  return entry.kind === 'finding' ? standingOf(entry.body) : undefined;
}

function refOf(entry: KnowledgeEntry): KnowledgeRef {
  const { kind, scope, revision, lifecycle } = entry;
  return {
    ...{ ...named(entry), kind, scope, revision, retired: lifecycle === 'retired' },
    ...givenFields({ standing: standingOfEntry(entry) }),
  };
}

function named(entry: KnowledgeEntry): Named {
  return { id: entry.id, title: titleOf(entry) };
}

/** What an entry ties, where both ends are concepts that can be read. */
function connectionsOf(
  entry: KnowledgeEntry,
  nodeOf: (id: string) => Named | undefined,
): readonly KnowledgeConnection[] {
  if (entry.kind === 'concept') {
    return entry.body.links.flatMap(({ to: target, reason }) => {
      const to = nodeOf(target);
      // The id is made of both ends: c-1 linking to c-2 gives 'c-1:c-2'. A link whose target isn't
      // found is left out.
      return to ? { kind: 'context', id: `${entry.id}:${target}`, from: named(entry), to, reason } : [];
    });
  }
  const { relationship } = entry.body;
  // Without a relationship the empty array leaves both ends undefined, and the next line returns
  // nothing. A claim with just one end found is dropped as well.
  const [from, to] = relationship ? [nodeOf(relationship.from), nodeOf(relationship.to)] : [];
  if (!relationship || !from || !to) return [];
  const { id: finding, revision } = entry;
  const { predicate } = relationship;
  return [
    {
      ...{ kind: 'claim', id: `claim:${finding}`, from, to, predicate },
      ...{ finding, revision, standing: standingOf(entry.body) },
    },
  ];
}

function answered<Answer>(
  read: (store: KnowledgeStore) => Answer,
  home: Pick<KnowledgeHome, 'store'>,
): Answer | Unavailable {
  try {
    // Getting the store is inside the `try` too, so a failure to open it is answered like a failed
    // read. `read` has to be synchronous: a promise it returned would reject after this block is
    // left.
    return read(home.store());
  } catch (error) {
    // Only errors that `of` recognises become an answer. The rest are thrown on, so a programming
    // error isn't passed off as an unreadable store.
    const unavailable = KnowledgeUnavailableError.of(error);
    if (unavailable === undefined) throw error;
    return { state: 'unavailable', reason: unavailable.message };
  }
}
