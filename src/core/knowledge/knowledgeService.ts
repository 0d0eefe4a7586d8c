import { rm } from 'node:fs/promises';
import { type KnowledgeSource, PRIVATE_SCOPE } from '../../shared/records/knowledge.ts';
import type { SourceCheck } from '../../shared/records/knowledgeView.ts';
import { canWriteLater, sqliteCode } from '../storage/recordFaults.ts';
import { type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import { collectionName, entryWords, searchWords } from './knowledgeAnswers.ts';
import type { KnowledgeHome, KnowledgeProject } from './knowledgeHome.ts';
import {
  type FoundEntries,
  type KnowledgeEntry,
  KnowledgeStore,
  KnowledgeUnavailableError,
} from './knowledgeStore.ts';
import { KnowledgeWindow, titleOf } from './knowledgeWindow.ts';
import { type KnowledgeOutcome, KnowledgeWrites } from './knowledgeWrites.ts';
import { namesConcept } from './knownFor.ts';
import { readableEntry, readableScopes } from './readableScopes.ts';
import { StandingDirections } from './standingDirections.ts';

const SEARCH_PAGE = 10;

export interface KnowledgeProjects {
  list(): readonly KnowledgeProject[];
  /** The projects that read as one with this one, itself among them, always in the same order. */
  together?(id: string): readonly string[];
}

export interface KnowledgeOptions {
  /** The folder of the collection. */
  readonly folder: string;
  readonly projects: KnowledgeProjects;
  readonly now: () => number;
  /** Hears once of each committed change. */
  readonly changed: () => void;
  /** The entries that the captain approved to be removed, on a card of that task. */
  readonly approvedRemovals: (task: string) => readonly string[];
  /** Whether cited lines still read as they did. */
  readonly check?: (source: KnowledgeSource) => Promise<SourceCheck>;
}

/** The one owner of what the crew found out and the captain told, and of every write to it. */
export class KnowledgeService {
  readonly directions: StandingDirections;
  readonly window: KnowledgeWindow;
  readonly writes: KnowledgeWrites;
  readonly #options: KnowledgeOptions;
  readonly #home: KnowledgeHome;
  #opened: KnowledgeStore | KnowledgeUnavailableError | undefined;

  constructor(options: KnowledgeOptions) {
    this.#options = options;
    const { projects, now, changed, approvedRemovals, check = async () => 'not-checked' as const } = options;
    this.#home = {
      store: () => this.#store(),
      now,
      changed,
      projects: () => projects.list(),
      together: (id) => projects.together?.(id) ?? [id],
      nameOf: (scope) =>
        scope === PRIVATE_SCOPE ? '' : (projects.list().find(({ id }) => id === scope)?.name ?? scope),
    };
    this.directions = new StandingDirections(this.#home);
    this.window = new KnowledgeWindow(this.#home, check);
    this.writes = new KnowledgeWrites(this.#home, approvedRemovals);
  }

  /** Whether the collection can't be read. It is then left as it is. */
  held(): boolean {
    try {
      this.#store();
      return false;
    } catch {
      return true;
    }
  }

  count(scopes: readonly string[]): number {
    const counts = [...this.#store().countsByKind(scopes).values()];
    return counts.reduce((sum, { concept, finding }) => sum + concept + finding, 0);
  }

  record(actor: KnowledgeActor, request: unknown): Promise<KnowledgeOutcome> {
    return this.writes.record(actor, request);
  }

  /** A page of hits. Throws a refusal in words. */
  search(actor: KnowledgeActor, query: string, scope?: string, cursor = 0): FoundEntries {
    const words = query.trim();
    if (words === '') {
      throw new KnowledgeRefusal('Give a few words to search for: a name, an alias, or what the entry says.');
    }
    const named = this.#readable(actor, scope);
    const scopes = named === PRIVATE_SCOPE ? [named] : this.#home.together(named);
    return this.#store().search(scopes, words, cursor, SEARCH_PAGE);
  }

  /** The same as agents read it. */
  searchWords(actor: KnowledgeActor, query: string, scope?: string, cursor = 0): string {
    const found = this.search(actor, query, scope, cursor);
    const named = this.#readable(actor, scope);
    return searchWords(found, collectionName(named, this.#home.nameOf(named)), cursor);
  }

  /** The captain's concepts that a text names, each followed by what was found out about it. */
  mentioned(text: string, concepts: number, findings: number): readonly KnowledgeEntry[] {
    const store = this.#store();
    const named = store
      .mentioned([PRIVATE_SCOPE], text, concepts * 4)
      .filter((concept) => namesConcept(text, concept))
      .slice(0, concepts);
    const all = named.flatMap((concept) => [
      concept,
      ...store.naming(concept.id, 'finding').slice(0, findings),
    ]);
    return [...new Map(all.map((entry) => [entry.id, entry])).values()];
  }

  entry(actor: KnowledgeActor, id: string): KnowledgeEntry {
    const entry = readableEntry(this.#home, actor, id);
    if (entry) return entry;
    throw new KnowledgeRefusal(`No entry ${id} in a collection you can read.`);
  }

  /** One entry with its evidence, as agents read it. */
  entryWords(actor: KnowledgeActor, id: string): string {
    const entry = this.entry(actor, id.split('@')[0] ?? '');
    const titled = (of: string) => {
      const concept = readableEntry(this.#home, actor, of);
      return concept && titleOf(concept);
    };
    return entryWords(entry, this.#store().sources(entry.id), titled);
  }

  /** Removes the whole collection with its folder. */
  async purge(): Promise<void> {
    this.close();
    await rm(this.#options.folder, { recursive: true, force: true });
    this.#options.changed();
  }

  close(): void {
    if (this.#opened instanceof KnowledgeStore) this.#opened.close();
    this.#opened = undefined;
  }

  #store(): KnowledgeStore {
    if (this.#opened === undefined) {
      try {
        this.#opened = KnowledgeStore.open(this.#options.folder);
      } catch (error) {
        if (!(error instanceof KnowledgeUnavailableError) || mayPass(error)) throw error;
        this.#opened = error;
      }
    }
    if (this.#opened instanceof KnowledgeUnavailableError) throw this.#opened;
    return this.#opened;
  }

  #readable(actor: KnowledgeActor, scope: string | undefined): string {
    const named = scope?.trim() || PRIVATE_SCOPE;
    if (readableScopes(this.#home, actor).includes(named)) return named;
    throw new KnowledgeRefusal(
      actor.kind === 'crewmate'
        ? "You read the captain's factual knowledge. Leave scope out."
        : `Unknown scope "${named}". Use captain or a repo_id from the context block.`,
    );
  }
}

/** A full disk, a program that holds the file now and a folder that can't be made may be no hindrance at the next read. */
function mayPass({ cause }: KnowledgeUnavailableError): boolean {
  return cause !== undefined && (sqliteCode(cause) === 0 || canWriteLater(cause));
}
