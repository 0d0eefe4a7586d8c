/*
 * Turns a request to record, change, retire or use knowledge into one transaction on the store,
 * and answers in words for whoever asked. `record` reads the request, looks whether this actor has
 * already done it, and passes it on by its action. Publishing, assessing, revising and retiring
 * one entry all end in `#save`, while `#retireMany` and `#use` run transactions of their own.
 * Evidence is captured before the transaction opens, so `#save` checks the request id and the
 * revision again inside it. Each transaction also keeps the request id, which is how a repeated
 * call is recognised.
 */
import { type KnowledgeSource, PRIVATE_SCOPE } from '../../shared/records/knowledge.ts';
import { digestOf } from '../common/digest.ts';
import { randomId } from '../common/randomId.ts';
import { captureSources } from './captureSources.ts';
import { contentOf, requireBrief } from './entryContent.ts';
import { actorId, type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import { assessedWords, publishedWords, retiredWords, revisedWords } from './knowledgeAnswers.ts';
import type { KnowledgeHome } from './knowledgeHome.ts';
import {
  type EntryRequest,
  type KnowledgeRequest,
  type KnowledgeRequestOf,
  readRequest,
} from './knowledgeRequest.ts';
import {
  type KnowledgeEntry,
  KnowledgeUnavailableError,
  namedBy,
  type RevisionNote,
} from './knowledgeStore.ts';
import { readableEntry } from './readableScopes.ts';
import { requireOrdinary } from './requireOrdinary.ts';

const ID_LENGTH = 6;
const ALREADY_DONE = 'Already done (same request_id)';
/** Models count their ids from 1 again in each conversation. */
const OTHER_REQUEST = `${ALREADY_DONE}, but with other words: nothing of this call was kept. Send it with a new request_id.`;

/**
 * `committed` is false both for a refusal and for a repeated call. The repeat that `record`
 * recognises still brings the ids of the first call, while a refusal has none.
 */
export interface KnowledgeOutcome {
  readonly committed: boolean;
  /** What the writer reads. */
  readonly text: string;
  readonly ids: readonly string[];
}

type Done = Pick<KnowledgeOutcome, 'ids' | 'text'>;

/** Every write of concepts and findings, each in one transaction. */
export class KnowledgeWrites {
  readonly #home: KnowledgeHome;
  readonly #approvedRemovals: (task: string) => readonly string[];
  /**
   * Has to come up with a fresh id sooner or later, because `#freeId` asks again for as long as
   * the id is taken.
   */
  readonly #newId: () => string;

  /** `approvedRemovals` answers the entries that the captain approved to be removed, on a card of that task. */
  constructor(
    home: KnowledgeHome,
    approvedRemovals: (task: string) => readonly string[],
    newId: () => string = () => randomId(ID_LENGTH),
  ) {
    this.#home = home;
    this.#approvedRemovals = approvedRemovals;
    this.#newId = newId;
  }

  /** Refusals come back as words: whoever asked goes on with them. */
  async record(actor: KnowledgeActor, given: unknown): Promise<KnowledgeOutcome> {
    try {
      const request = readRequest(given);
      // Request ids are kept per actor, so two actors can use the same one. The digest tells a
      // repeat from a reuse: the same id with the same content answers with the first call's ids,
      // and the same id with other content is refused.
      const done = this.#home.store().doneRequest(actorId(actor), request.requestId);
      if (done?.digest === digestOf(request)) return { committed: false, text: ALREADY_DONE, ids: done.ids };
      if (done) throw new KnowledgeRefusal(OTHER_REQUEST);
      const { text, ids } = await this.#carryOut(actor, request);
      // Reached only after the write went through, so a refusal or a repeat doesn't announce a
      // change.
      this.#home.changed();
      return { committed: true, text, ids };
    } catch (error) {
      // Refusals and an unavailable store become words. Any other error is thrown on to the
      // caller.
      const refusal = error instanceof KnowledgeRefusal ? error : KnowledgeUnavailableError.of(error);
      if (refusal) return { committed: false, text: refusal.message, ids: [] };
      throw error;
    }
  }

  async #carryOut(actor: KnowledgeActor, request: KnowledgeRequest): Promise<Done> {
    // Comes before any action, so a scope that can't be written is refused before evidence is
    // taken.
    requireWritable(actor, request.scope);
    switch (request.action) {
      case 'publish':
        return this.#publish(actor, request);
      case 'retire_many':
        return this.#retireMany(actor, request);
      case 'use':
        return this.#use(actor, request);
      default:
        // Assess, retire and revise share this way in. `#active` runs first, so `#rework` gets an
        // entry that the actor can read and that isn't retired.
        return this.#rework(actor, request, this.#active(actor, request.id));
    }
  }

  async #publish(actor: KnowledgeActor, request: KnowledgeRequestOf<'publish'>): Promise<Done> {
    if (actor.kind === 'steerwright' && !actor.heardCaptain) {
      throw new KnowledgeRefusal("You record new knowledge only on the captain's words.");
    }
    const scope = PRIVATE_SCOPE;
    const content = contentOf(request.kind, request);
    const sources = await this.#evidence(actor, request);
    const at = this.#home.now();
    // Revision 0 is never stored: `#save` adds one, so a new entry starts at revision 1.
    const entry: KnowledgeEntry = {
      ...{ id: this.#freeId(request.kind), scope, ...content, revision: 0, lifecycle: 'active' },
      ...{ author: actorId(actor), createdAt: at, updatedAt: at },
    };
    this.#save(actor, request, entry, { operation: 'publish' }, sources);
    return { text: publishedWords(entry, 'private', sources.length), ids: [entry.id] };
  }

  /**
   * Each branch builds the next state from `before` and leaves its `revision` as it was read,
   * since `#save` compares that number with the stored one and raises it itself. Raising it here
   * would make `#save` refuse the write.
   */
  async #rework(
    actor: KnowledgeActor,
    request: KnowledgeRequestOf<'assess' | 'retire' | 'revise'>,
    before: KnowledgeEntry,
  ): Promise<Done> {
    const ids = [before.id];
    if (request.action === 'retire') {
      requireOrdinary(request.reason);
      const note = { operation: 'retire', reason: request.reason } as const;
      this.#save(actor, request, { ...before, lifecycle: 'retired' }, note);
      return { text: `Retired ${before.id}. Its history and evidence stay readable.`, ids };
    }
    if (request.action === 'assess') {
      if (before.kind !== 'finding') throw new KnowledgeRefusal('Only a finding can be assessed.');
      const { verdict, method, evidence } = request;
      requireBrief({ method, evidence });
      requireOrdinary(method, evidence);
      const assessment = { verdict, method, evidence, by: actorId(actor), at: this.#home.now() };
      // Earlier assessments stay and the new one goes last. An assessment raises the revision like
      // any other write, so a revision prepared before it is refused and has to be made from a new
      // read.
      const body = { ...before.body, assessments: [...before.body.assessments, assessment] };
      this.#save(actor, request, { ...before, body }, { operation: 'assess' });
      return { text: assessedWords(before.id, verdict), ids };
    }
    // Only a revision has to name what it was made from, because it replaces content: one written
    // against 3 is refused once the entry stands at 4. It is checked here before evidence is
    // taken, and `#save` compares revisions again afterwards.
    if (before.revision !== request.revision) throw movedOn(before);
    requireOrdinary(request.reason);
    const content = contentOf(before.kind, request, before.body);
    const sources = await this.#evidence(actor, request);
    // Both are of the entry's own kind.
    const next = { ...before, ...content } as KnowledgeEntry;
    this.#save(actor, request, next, { operation: 'revise', reason: request.reason }, sources);
    return { text: revisedWords(before, next), ids };
  }

  /** Only what the captain approved goes; the rest of the list is left alone and named. */
  #retireMany(actor: KnowledgeActor, request: KnowledgeRequestOf<'retire_many'>): Done {
    const { task, ids } = request;
    const approved = this.#approvedRemovals(task);
    const store = this.#home.store();
    const at = this.#home.now();
    const left: string[] = [];
    const gone: string[] = [];
    store.transaction(() => {
      // Repeated ids are handled once. With ids a, b, b and only a approved, `gone` is [a] and
      // `left` is ['b (not approved)']. The first test that fails gives the reason, so a retired
      // entry without approval is named as not approved.
      for (const id of new Set(ids)) {
        const entry = readableEntry(this.#home, actor, id);
        if (!entry) left.push(`${id} (not readable)`);
        else if (!approved.includes(id)) left.push(`${id} (not approved)`);
        else if (entry.lifecycle === 'retired') left.push(`${id} (retired already)`);
        else {
          // This doesn't go through `#save`, so it has to raise the revision and set the time
          // itself.
          const next = {
            ...entry,
            lifecycle: 'retired',
            revision: entry.revision + 1,
            updatedAt: at,
          } as const;
          // The captain is put down as the one who did it, since the approval was theirs. The
          // actor who sent the request is kept with the request id.
          store.saveEntry(next, { operation: 'retire', actor: 'captain', reason: `approved on ${task}` });
          gone.push(id);
        }
      }
      // A list of which nothing went can be sent again once the captain has approved it.
      if (gone.length === 0) throw new KnowledgeRefusal(retiredWords(task, gone, left));
      this.#keepRequest(actor, request, gone);
    });
    return { text: retiredWords(task, gone, left), ids: gone };
  }

  /** Keeps what a task's work goes by, at the revisions that its crewmate read. */
  #use(actor: KnowledgeActor, request: KnowledgeRequestOf<'use'>): Done {
    if (actor.kind !== 'crewmate') throw new KnowledgeRefusal('Only the work of a task uses knowledge.');
    const store = this.#home.store();
    const at = this.#home.now();
    const used = request.ids.map((named) => {
      // An id may carry the revision that was read: 'c-x@3' gives id 'c-x' and revision 3. Without
      // the '@' the entry's current revision is taken.
      const [id = '', asked] = named.split('@');
      const entry = readableEntry(this.#home, actor, id);
      const revision = asked === undefined ? entry?.revision : Number(asked);
      // One name that isn't found refuses the whole call, and as this comes before the transaction
      // nothing has been written by then.
      const isThere = entry && revision !== undefined && store.revision(id, revision);
      if (!isThere)
        throw new KnowledgeRefusal(`Nothing was kept: no entry ${named} in a collection you can read.`);
      return { id, revision };
    });
    store.transaction(() => {
      for (const { id, revision } of used) store.keepUse(actor.taskId, id, revision, at);
      this.#keepRequest(
        actor,
        request,
        used.map(({ id }) => id),
      );
    });
    const entries = used.length === 1 ? '1 entry' : `${used.length} entries`;
    return { text: `Kept that your work goes by ${entries}.`, ids: used.map(({ id }) => id) };
  }

  /** One write: nothing of it is kept when any part fails. Others may have written while the evidence was taken. */
  #save(
    actor: KnowledgeActor,
    request: KnowledgeRequest,
    entry: KnowledgeEntry,
    note: Omit<RevisionNote, 'actor'>,
    sources: readonly KnowledgeSource[] = [],
  ): void {
    const store = this.#home.store();
    const by = actorId(actor);
    const at = this.#home.now();
    // Built from the entry as it was read earlier. That holds only because the transaction refuses
    // when the stored revision has moved since.
    const next = { ...entry, revision: entry.revision + 1, updatedAt: at };
    store.transaction(() => {
      // `record` has looked already, but two calls with the same id can both get past it while
      // evidence is being captured. The later one stops here.
      if (store.doneRequest(by, request.requestId)) throw new KnowledgeRefusal(ALREADY_DONE);
      const standing = store.entry(entry.id);
      // A new entry normally finds nothing under its id and passes. For a change, an entry read at
      // 4 that stands at 5 by now is refused, so the other write isn't overwritten.
      if (standing && standing.revision !== entry.revision) throw movedOn(standing);
      // Retiring and assessing leave title, links and sources as they are, so there is nothing to
      // fit again.
      if (note.operation === 'publish' || note.operation === 'revise')
        this.#requireFitting(actor, entry, sources);
      store.saveEntry(next, { ...note, actor: by });
      store.saveSources(next.id, next.revision, sources);
      // Ties an article's address to the concept that cites it, which `#requireFitting` looks up
      // for later writes. Findings may cite the same article without claiming it.
      for (const { kind, origin } of sources) {
        if (entry.kind !== 'concept' || kind !== 'article' || origin.address === undefined) continue;
        store.keepArticle(entry.scope, origin.address, entry.id);
      }
      // Kept in the same transaction as the entry: if the write fails, the request id stays free
      // and the call can be sent again.
      this.#keepRequest(actor, request, [next.id]);
    });
  }

  #keepRequest(actor: KnowledgeActor, request: KnowledgeRequest, ids: readonly string[]): void {
    const done = { digest: digestOf(request), ids };
    this.#home.store().keepRequest(actorId(actor), request.requestId, done, this.#home.now());
  }

  /** A concept is there once, an article belongs to one concept, and what an entry names is there. */
  #requireFitting(actor: KnowledgeActor, entry: KnowledgeEntry, sources: readonly KnowledgeSource[]): void {
    const store = this.#home.store();
    if (entry.kind === 'concept') {
      const { title } = entry.body;
      const same = store.conceptTitled(entry.scope, title, entry.id);
      if (same) {
        throw new KnowledgeRefusal(
          `A concept titled "${title}" already exists as ${same}; revise or link it instead.`,
        );
      }
      for (const { kind, origin } of sources) {
        const saved = kind === 'article' && store.articleConcept(entry.scope, origin.address ?? '');
        // An article already tied to this same concept is fine, so a revision can cite it again.
        if (!saved || saved === entry.id) continue;
        throw new KnowledgeRefusal(
          `This article is already saved as ${saved}. Revise that concept or add a finding; do not publish another.`,
        );
      }
    }
    for (const id of namedBy(entry)) {
      // Being readable isn't enough: an entry can name concepts only, so the id of a finding is
      // refused too. It is read inside the transaction and thus sees the state that the write goes
      // into.
      if (readableEntry(this.#home, actor, id)?.kind === 'concept') continue;
      throw new KnowledgeRefusal(
        `There is no concept ${id} in a collection you can read. Name it by its id.`,
      );
    }
  }

  #active(actor: KnowledgeActor, id: string): KnowledgeEntry {
    const entry = readableEntry(this.#home, actor, id);
    if (!entry) throw new KnowledgeRefusal(`No entry ${id} in a collection you can read.`);
    if (entry.lifecycle === 'retired') throw new KnowledgeRefusal(`${id} is retired.`);
    return entry;
  }

  async #evidence(
    actor: KnowledgeActor,
    { sources = [] }: EntryRequest,
  ): Promise<readonly KnowledgeSource[]> {
    // Refused before anything is captured.
    if (actor.kind === 'steerwright' && sources.some(({ kind }) => kind === 'file' || kind === 'article')) {
      throw new KnowledgeRefusal(
        'Your evidence is quotes and reports. What a file says stays with the project: a crewmate cites it, and an article as well.',
      );
    }
    const taken = await captureSources(actor, sources, this.#home.now());
    // Looks at what was captured and not just at what was sent, and covers citation, address and
    // path besides the text, as all of these are stored.
    requireOrdinary(
      ...taken.flatMap(({ text, origin }) => [text, origin.citation, origin.address, origin.path]),
    );
    return taken;
  }

  #freeId(kind: KnowledgeEntry['kind']): string {
    // Tries ids until one is free. The prefix shows the kind, 'c-' for a concept and 'f-' for a
    // finding.
    for (;;) {
      const id = `${kind === 'concept' ? 'c' : 'f'}-${this.#newId()}`;
      if (!this.#home.store().entry(id)) return id;
    }
  }
}

function requireWritable(actor: KnowledgeActor, scope = PRIVATE_SCOPE): void {
  // A request without a scope passes, as the parameter falls back to the private one. Spaces
  // around the name are ignored.
  if (scope.trim() === PRIVATE_SCOPE) return;
  throw new KnowledgeRefusal(
    actor.kind === 'steerwright'
      ? "You record the captain's facts only. How a project works stays in its code and its own documents."
      : "Knowledge is recorded in the captain's collection. Leave scope out.",
  );
}

/**
 * Returns the refusal instead of throwing it, so callers write `throw` themselves. It names the
 * stored revision, the one to read before trying again.
 */
function movedOn({ id, revision }: Pick<KnowledgeEntry, 'id' | 'revision'>): KnowledgeRefusal {
  return new KnowledgeRefusal(`${id} is at revision ${revision} now. Read it again before you change it.`);
}
