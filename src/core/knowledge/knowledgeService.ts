// Waits for the knowledge that agents keep.

import { rm } from 'node:fs/promises';
import {
  type ConceptBody,
  conceptBodySchema,
  type FindingBody,
  findingBodySchema,
  type KnowledgeSource,
  PRIVATE_SCOPE,
} from '../../shared/records/knowledge.ts';
import { captureSources } from './captureSources.ts';
import { actorId, type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import type { KnowledgeHome } from './knowledgeHome.ts';
import { type EntryRequest, type KnowledgeRequest, readRequest } from './knowledgeRequest.ts';
import {
  type KnowledgeEntry,
  KnowledgeStore,
  KnowledgeUnavailableError,
  type RevisionNote,
} from './knowledgeStore.ts';
import { requireOrdinary, StandingDirections } from './standingDirections.ts';

const BODY_MAX_BYTES = 16 * 1024;
const ID_LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789';
const ID_LENGTH = 6;
const PAGE = 10;
const ANSWER_MAX_BYTES = 4_096;

export interface KnowledgeProjects {
  list(): readonly { readonly id: string; readonly name: string }[];
  /** The projects whose directions hold together with this one's. */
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
  readonly approvedRemovals: (taskId: string) => readonly string[];
}

export interface KnowledgeOutcome {
  readonly committed: boolean;
  /** What the writer reads. */
  readonly text: string;
  readonly ids: readonly string[];
}

/** The one owner of what the crew found out and the captain told, and of every write to it. */
export class KnowledgeService {
  readonly directions: StandingDirections;
  readonly home: KnowledgeHome;
  readonly #options: KnowledgeOptions;
  #opened: KnowledgeStore | KnowledgeUnavailableError | undefined;

  constructor(options: KnowledgeOptions) {
    this.#options = options;
    const { projects, now, changed } = options;
    this.home = {
      store: () => this.#store(),
      now,
      changed,
      projects: () => projects.list(),
      together: (id) => projects.together?.(id) ?? [id],
    };
    this.directions = new StandingDirections(this.home);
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

  /** Refusals come back as words: whoever asked goes on with them. */
  async record(actor: KnowledgeActor, given: unknown): Promise<KnowledgeOutcome> {
    try {
      const request = readRequest(given);
      const done = this.#store().doneRequest(actorId(actor), request.requestId);
      if (done) return { committed: false, text: 'Already done (same request_id)', ids: done };
      const { text, ids } = await this.#carryOut(actor, request);
      this.#options.changed();
      return { committed: true, text, ids };
    } catch (error) {
      if (error instanceof KnowledgeRefusal || error instanceof KnowledgeUnavailableError) {
        return { committed: false, text: error.message, ids: [] };
      }
      throw error;
    }
  }

  /** Throws a refusal in words. */
  search(actor: KnowledgeActor, query: string, scope?: string): readonly KnowledgeEntry[] {
    const words = query.trim();
    if (words === '') {
      throw new KnowledgeRefusal('Give a few words to search for: a name, an alias, or what the entry says.');
    }
    return this.#store().search([this.#readable(actor, scope)], words);
  }

  /** The answer of the crew's tool: a page of hits, and where the next begins. */
  searchWords(actor: KnowledgeActor, query: string, scope?: string, cursor = 0): string {
    const hits = this.search(actor, query, scope);
    const lines = [`${hits.length} matches in ${this.#nameOf(this.#readable(actor, scope))}`];
    let next = cursor;
    for (const { id, body } of hits.slice(cursor, cursor + PAGE)) {
      const title = 'title' in body ? body.title : body.statement;
      const line = `- ${id}: ${title.replace(/\s+/g, ' ').slice(0, 300)}`;
      if (Buffer.byteLength([...lines, line].join('\n')) > ANSWER_MAX_BYTES - 40) break;
      lines.push(line);
      next += 1;
    }
    if (next < hits.length) lines.push(`next: cursor ${next}`);
    return lines.join('\n');
  }

  entry(actor: KnowledgeActor, id: string): KnowledgeEntry {
    const entry = this.#store().entry(id);
    if (entry && this.#readableScopes(actor).includes(entry.scope)) return entry;
    throw new KnowledgeRefusal(`No entry ${id} in a collection you can read.`);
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
        if (!(error instanceof KnowledgeUnavailableError)) throw error;
        this.#opened = error;
      }
    }
    if (this.#opened instanceof KnowledgeUnavailableError) throw this.#opened;
    return this.#opened;
  }

  async #carryOut(
    actor: KnowledgeActor,
    request: KnowledgeRequest,
  ): Promise<{ readonly text: string; readonly ids: readonly string[] }> {
    if (request.action === 'retire_many') return this.#retireMany(actor, request);
    const scope = this.#writable(actor, request.scope);
    if (request.action === 'publish') return this.#publish(actor, request, scope);
    const before = this.entry(actor, request.id);
    if (before.lifecycle === 'retired') throw new KnowledgeRefusal(`${before.id} is retired.`);
    if (request.action === 'revise') return this.#revise(actor, request, before);
    if (request.action === 'retire') {
      requireOrdinary(request.reason);
      const retired = { ...before, lifecycle: 'retired' as const };
      this.#save(actor, request, retired, { operation: 'retire', reason: request.reason });
      return { text: `Retired ${before.id}. Its history and evidence stay readable.`, ids: [before.id] };
    }
    if (before.kind !== 'finding') throw new KnowledgeRefusal('Only a finding can be assessed.');
    const { verdict, method, evidence } = request;
    requireOrdinary(method, evidence);
    const assessment = { verdict, method, evidence, by: actorId(actor), at: this.#options.now() };
    const body = { ...before.body, assessments: [...before.body.assessments, assessment] };
    this.#save(actor, request, { ...before, body }, { operation: 'assess' });
    return { text: `${before.id} reads as ${verdict} from now on.`, ids: [before.id] };
  }

  async #publish(
    actor: KnowledgeActor,
    request: Extract<KnowledgeRequest, { readonly action: 'publish' }>,
    scope: string,
  ) {
    if (actor.kind === 'steerwright' && !actor.heardCaptain) {
      throw new KnowledgeRefusal("You record new knowledge only on the captain's words.");
    }
    const content = contentOf(request.kind, request);
    const sources = await this.#evidence(actor, request);
    const at = this.#options.now();
    const fields = {
      scope,
      revision: 0,
      lifecycle: 'active',
      author: actorId(actor),
      createdAt: at,
      updatedAt: at,
    } as const;
    const article = sources.find(({ kind }) => kind === 'article')?.origin.address;
    const entry = { ...fields, ...content, id: this.#newId(request.kind) };
    this.#save(actor, request, entry, { operation: 'publish' }, sources, () => {
      // Read in the write itself: another one may have come while the evidence was taken.
      if (content.kind !== 'concept') return;
      const same = this.#store().conceptTitled(scope, content.body.title);
      if (same) {
        throw new KnowledgeRefusal(
          `A concept titled "${content.body.title}" already exists as ${same.id}; revise or link it instead.`,
        );
      }
      const saved = article && this.#store().articleConcept(scope, article);
      if (saved) {
        throw new KnowledgeRefusal(
          `This article is already saved as ${saved}. Revise that concept or add a finding; do not publish another.`,
        );
      }
      if (article) this.#store().keepArticle(scope, article, entry.id);
    });
    return { text: publishedWords(entry, this.#nameOf(scope), sources), ids: [entry.id] };
  }

  async #revise(
    actor: KnowledgeActor,
    request: Extract<KnowledgeRequest, { readonly action: 'revise' }>,
    before: KnowledgeEntry,
  ) {
    if (before.revision !== request.revision) {
      throw new KnowledgeRefusal(
        `${before.id} is at revision ${before.revision} now. Read it again before you revise it.`,
      );
    }
    const content = contentOf(before.kind, request, before.body);
    const sources = await this.#evidence(actor, request);
    // Both are of the entry's own kind.
    const next = { ...before, ...content } as KnowledgeEntry;
    this.#save(actor, request, next, { operation: 'revise', reason: request.reason }, sources);
    return { text: `Revised ${before.id} (revision ${before.revision + 1}).`, ids: [before.id] };
  }

  /** Only what the captain approved goes; the rest of the list is left alone and named. */
  #retireMany(actor: KnowledgeActor, request: Extract<KnowledgeRequest, { readonly action: 'retire_many' }>) {
    const { task, ids, requestId } = request;
    const approved = this.#options.approvedRemovals(task);
    const left: string[] = [];
    const gone: string[] = [];
    const store = this.#store();
    store.transaction(() => {
      for (const id of new Set(ids)) {
        const entry = store.entry(id);
        if (!entry || !this.#readableScopes(actor).includes(entry.scope)) left.push(`${id} (not readable)`);
        else if (!approved.includes(id)) left.push(`${id} (not approved)`);
        else if (entry.lifecycle === 'retired') left.push(`${id} (retired already)`);
        else {
          const next = {
            ...entry,
            lifecycle: 'retired',
            revision: entry.revision + 1,
            updatedAt: this.#options.now(),
          } as const;
          store.saveEntry(next, { operation: 'retire', actor: 'captain', reason: `approved on ${task}` });
          gone.push(id);
        }
      }
      store.keepRequest(actorId(actor), requestId, gone, this.#options.now());
    });
    const entries = gone.length === 1 ? '1 entry' : `${gone.length} entries`;
    const retired = `Retired ${entries} approved on ${task}: ${gone.join(', ') || 'none'}. ${gone.length === 1 ? 'Its' : 'Their'} history and evidence stay readable.`;
    return { text: left.length === 0 ? retired : `${retired} Left alone: ${left.join(', ')}.`, ids: gone };
  }

  /** One write: nothing of it is kept when any part fails. */
  #save(
    actor: KnowledgeActor,
    { requestId }: Pick<KnowledgeRequest, 'requestId'>,
    entry: KnowledgeEntry,
    note: Omit<RevisionNote, 'actor'>,
    sources: readonly KnowledgeSource[] = [],
    first: () => void = () => {},
  ): void {
    const store = this.#store();
    const by = actorId(actor);
    const at = this.#options.now();
    const next = { ...entry, revision: entry.revision + 1, updatedAt: at };
    store.transaction(() => {
      if (store.doneRequest(by, requestId)) throw new KnowledgeRefusal('Already done (same request_id)');
      first();
      store.saveEntry(next, { ...note, actor: by });
      store.saveSources(next.id, next.revision, sources);
      store.keepRequest(by, requestId, [next.id], at);
    });
  }

  async #evidence(
    actor: KnowledgeActor,
    { sources = [] }: EntryRequest,
  ): Promise<readonly KnowledgeSource[]> {
    if (actor.kind === 'steerwright' && sources.some(({ kind }) => kind === 'file')) {
      throw new KnowledgeRefusal(
        'Your evidence is quotes and reports. What a file says stays with the project: a crewmate cites it.',
      );
    }
    const taken = await captureSources(actor, sources, this.#options.now());
    requireOrdinary(...taken.flatMap(({ text, origin }) => [text, origin.citation, origin.address]));
    return taken;
  }

  #writable(actor: KnowledgeActor, scope = PRIVATE_SCOPE): string {
    if (scope.trim() === PRIVATE_SCOPE) return PRIVATE_SCOPE;
    throw new KnowledgeRefusal(
      actor.kind === 'steerwright'
        ? "You record the captain's facts only. How a project works stays in its code and its own documents."
        : "Knowledge is recorded in the captain's collection. Leave scope out.",
    );
  }

  #readable(actor: KnowledgeActor, scope: string | undefined): string {
    const named = scope?.trim() ?? PRIVATE_SCOPE;
    if (this.#readableScopes(actor).includes(named)) return named;
    throw new KnowledgeRefusal(
      actor.kind === 'crewmate'
        ? "You read the captain's factual knowledge. Leave scope out."
        : `Unknown scope "${named}". Use captain or a repo_id from the context block.`,
    );
  }

  #readableScopes(actor: KnowledgeActor): readonly string[] {
    const projects = actor.kind === 'crewmate' ? [] : this.#options.projects.list();
    return [PRIVATE_SCOPE, ...projects.map(({ id }) => id)];
  }

  #nameOf(scope: string): string {
    if (scope === PRIVATE_SCOPE) return 'private';
    return this.#options.projects.list().find(({ id }) => id === scope)?.name ?? scope;
  }

  #newId(kind: KnowledgeEntry['kind']): string {
    for (;;) {
      const letters = Array.from(crypto.getRandomValues(new Uint32Array(ID_LENGTH)), (value) =>
        ID_LETTERS.charAt(value % ID_LETTERS.length),
      );
      const id = `${kind === 'concept' ? 'c' : 'f'}-${letters.join('')}`;
      if (!this.#store().entry(id)) return id;
    }
  }
}

type Content =
  | { readonly kind: 'concept'; readonly body: ConceptBody }
  | { readonly kind: 'finding'; readonly body: FindingBody };

/** The body that a request asks for, over the one that stands. */
function contentOf(
  kind: KnowledgeEntry['kind'],
  { title, text, aliases, links, basis, about, relationship, conditions }: EntryRequest,
  before?: ConceptBody | FindingBody,
): Content {
  const given =
    kind === 'concept'
      ? { title, explanation: text, aliases, links }
      : { statement: text, basis, about, relationship, conditions };
  const asked = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
  const whole = { ...before, ...asked };
  const body = JSON.stringify(whole);
  if (Buffer.byteLength(body) > BODY_MAX_BYTES) {
    throw new KnowledgeRefusal('An entry holds at most 16 KB. Say it in fewer words, or in several entries.');
  }
  requireOrdinary(body);
  const read = kind === 'concept' ? conceptBodySchema.safeParse(whole) : findingBodySchema.safeParse(whole);
  if (!read.success) {
    const [{ path = [] } = {}] = read.error.issues;
    const name = { statement: 'text', explanation: 'text' }[path.join('.')] ?? path.join('.');
    throw new KnowledgeRefusal(`A ${kind} needs ${name}.`);
  }
  // The schema is that of the kind.
  return { kind, body: read.data } as Content;
}

function publishedWords(
  { id, kind, body }: Pick<KnowledgeEntry, 'id'> & Content,
  collection: string,
  sources: readonly KnowledgeSource[],
): string {
  const named = kind === 'concept' && 'title' in body ? `concept ${id} "${body.title}"` : `finding ${id}`;
  const count =
    sources.length === 1 ? '1 piece of evidence was' : `${sources.length} pieces of evidence were`;
  const evidence = sources.length === 0 ? 'No evidence was given.' : `${count} kept with it.`;
  const unchecked =
    kind === 'finding'
      ? ' It reads as not yet checked until someone assesses it with a method and evidence.'
      : '';
  return `Recorded ${named} (revision 1) in ${collection}. ${evidence}${unchecked}`;
}
