import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import {
  type ConceptBody,
  conceptBodySchema,
  type FindingBody,
  findingBodySchema,
  type KnowledgeKind,
  type KnowledgeSource,
  knowledgeSourceSchema,
} from '../../shared/records/knowledge.ts';
import { AppDatabase } from '../storage/appDatabase.ts';
import { jsonColumn, numberColumn, type Row, textColumn } from '../storage/columns.ts';
import { sqliteCode } from '../storage/recordFaults.ts';
import { prepared } from '../storage/statements.ts';
import { DIRECTION_TABLES, DirectionStore } from './directionStore.ts';

const FILE = 'knowledge.db';
const VERSION = 1;

export const KNOWLEDGE_UNAVAILABLE = {
  unreadable: 'Knowledge could not be read, so this version leaves it untouched.',
  newer: 'Knowledge was saved by a newer version of the app, so this version leaves it untouched.',
} as const;

/** The collection can't be read, which is never the same as an empty one. */
export class KnowledgeUnavailableError extends Error {
  override readonly name = 'KnowledgeUnavailableError';
  readonly reason: keyof typeof KNOWLEDGE_UNAVAILABLE;

  constructor(reason: keyof typeof KNOWLEDGE_UNAVAILABLE, options?: ErrorOptions) {
    super(KNOWLEDGE_UNAVAILABLE[reason], options);
    this.reason = reason;
  }

  /** What an error means for whoever reads: a file that was damaged or replaced under the open handle can't be read. */
  static of(error: unknown): KnowledgeUnavailableError | undefined {
    if (error instanceof KnowledgeUnavailableError) return error;
    return UNREADABLE_CODES.has(sqliteCode(error) & 0xff)
      ? new KnowledgeUnavailableError('unreadable', { cause: error })
      : undefined;
  }
}

/** SQLite's codes for a disk that fails, a damaged file and one that is no database. */
const UNREADABLE_CODES: ReadonlySet<number> = new Set([10, 11, 26]);

interface EntryFields {
  readonly id: string;
  readonly scope: string;
  readonly revision: number;
  readonly lifecycle: 'active' | 'retired';
  readonly author: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}
export type KnowledgeEntry = EntryFields &
  (
    | { readonly kind: 'concept'; readonly body: ConceptBody }
    | { readonly kind: 'finding'; readonly body: FindingBody }
  );

/** What one revision of an entry was made by. */
export interface RevisionNote {
  readonly operation: 'publish' | 'revise' | 'assess' | 'retire';
  readonly actor: string;
  readonly reason?: string | undefined;
}

const TABLES = `
  CREATE TABLE entries (id TEXT PRIMARY KEY, scope TEXT NOT NULL, kind TEXT NOT NULL, revision INTEGER NOT NULL,
    lifecycle TEXT NOT NULL, author TEXT NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
    title TEXT NOT NULL COLLATE NOCASE, body_json TEXT NOT NULL, plain_title TEXT NOT NULL, plain_text TEXT NOT NULL);
  CREATE INDEX entries_listed ON entries (scope, kind, lifecycle, title);
  CREATE INDEX entries_titled ON entries (scope, plain_title);
  CREATE TABLE ties (target TEXT NOT NULL, entry TEXT NOT NULL, PRIMARY KEY (target, entry)) WITHOUT ROWID;
  CREATE TABLE revisions (entry TEXT NOT NULL, revision INTEGER NOT NULL, operation TEXT NOT NULL, body_json TEXT NOT NULL,
    actor TEXT NOT NULL, reason TEXT, at INTEGER NOT NULL, PRIMARY KEY (entry, revision));
  CREATE TABLE sources (entry TEXT NOT NULL, revision INTEGER NOT NULL, position INTEGER NOT NULL, source_json TEXT NOT NULL,
    PRIMARY KEY (entry, revision, position));
  CREATE TABLE articles (scope TEXT NOT NULL, address TEXT NOT NULL, concept TEXT NOT NULL, PRIMARY KEY (scope, address));
  CREATE TABLE requests (actor TEXT NOT NULL, request TEXT NOT NULL, digest TEXT NOT NULL, ids_json TEXT NOT NULL,
    at INTEGER NOT NULL, PRIMARY KEY (actor, request));
  CREATE TABLE uses (task TEXT NOT NULL, entry TEXT NOT NULL, revision INTEGER NOT NULL, at INTEGER NOT NULL,
    PRIMARY KEY (task, entry, revision));
  ${DIRECTION_TABLES}
  CREATE VIRTUAL TABLE words USING fts5 (title, others, text, tokenize = 'porter unicode61 remove_diacritics 2');
  PRAGMA user_version = ${VERSION};
`;

/** The entries of a kind in some collections that hold words: none given, all of them. */
const LISTED = `WHERE scope IN (SELECT value FROM json_each(?1)) AND kind = ?2 AND lifecycle = 'active'
  AND (?3 = '' OR instr(plain_text, ?3) > 0)`;

const HIT = 'entries.id, entries.kind, entries.title, entries.scope';
const MATCHING = `words JOIN entries ON entries.rowid = words.rowid
  WHERE words MATCH ? AND entries.scope IN (SELECT value FROM json_each(?))`;

/** An entry as a search finds it. */
export interface KnowledgeHit {
  readonly id: string;
  readonly kind: KnowledgeKind;
  /** A concept's title, or a finding's statement. */
  readonly title: string;
  readonly scope: string;
}

/** A write as it is known again: what it said, and the entries that it wrote. */
export interface DoneRequest {
  readonly digest: string;
  readonly ids: readonly string[];
}

/** A page of what was found, of so many. */
export interface FoundEntries {
  readonly hits: readonly KnowledgeHit[];
  readonly total: number;
}

/** The one handle of the knowledge collection, in a file of its own beside the main record. */
export class KnowledgeStore {
  readonly directions: DirectionStore;
  readonly #db: AppDatabase;

  private constructor(db: AppDatabase) {
    this.#db = db;
    this.directions = new DirectionStore(db);
  }

  /** Opens the folder's collection, or makes it. One that this version can't read is left as it is. */
  static open(folder: string): KnowledgeStore {
    const file = join(folder, FILE);
    let db: AppDatabase | undefined;
    try {
      if (!existsSync(file)) mkdirSync(folder, { recursive: true, mode: 0o700 });
      db = new AppDatabase(file);
      const version = Number(db.prepare('PRAGMA user_version').get()?.user_version);
      if (version > VERSION) throw new KnowledgeUnavailableError('newer');
      db.exec('PRAGMA journal_mode = WAL');
      const fresh = db;
      if (version === 0) fresh.transaction(() => fresh.exec(TABLES));
      db.serve();
      return new KnowledgeStore(db);
    } catch (cause) {
      db?.close();
      if (cause instanceof KnowledgeUnavailableError) throw cause;
      throw new KnowledgeUnavailableError('unreadable', { cause });
    }
  }

  close(): void {
    this.#db.close();
  }

  transaction<Result>(work: () => Result): Result {
    return this.#db.transaction(work);
  }

  entry(id: string): KnowledgeEntry | undefined {
    const row = prepared(this.#db, 'SELECT * FROM entries WHERE id = ?').get(id);
    return row && readEntry(row);
  }

  /** An entry as it was at one of its revisions. */
  revision(id: string, revision: number): KnowledgeEntry | undefined {
    const row = prepared(
      this.#db,
      `SELECT entries.*, revisions.revision AS revision, revisions.body_json AS body_json FROM entries
        JOIN revisions ON revisions.entry = entries.id WHERE entries.id = ? AND revisions.revision = ?`,
    ).get(id, revision);
    return row && readEntry(row);
  }

  /** The active entries of a kind by their titles, those that hold the words where some are given. */
  listed(
    scopes: readonly string[],
    kind: KnowledgeKind,
    limit = -1,
    { query = '', from = 0 }: { readonly query?: string | undefined; readonly from?: number } = {},
  ): readonly KnowledgeEntry[] {
    return prepared(this.#db, `SELECT * FROM entries ${LISTED} ORDER BY title, id LIMIT ?4 OFFSET ?5`)
      .all(JSON.stringify(scopes), kind, plain(query), limit, from)
      .flatMap((row) => readEntry(row) ?? []);
  }

  countListed(scopes: readonly string[], kind: KnowledgeKind, query = ''): number {
    const row = prepared(this.#db, `SELECT count(*) AS count FROM entries ${LISTED}`).get(
      ...[JSON.stringify(scopes), kind, plain(query)],
    );
    return row ? numberColumn(row, 'count') : 0;
  }

  /** Concepts whose title or another name stands somewhere in a text, the longest titles first. */
  mentioned(scopes: readonly string[], text: string, limit: number): readonly KnowledgeEntry[] {
    return prepared(
      this.#db,
      `SELECT * FROM entries WHERE scope IN (SELECT value FROM json_each(?1)) AND kind = 'concept' AND lifecycle = 'active'
        AND (instr(?2, plain_title) > 0 OR EXISTS (SELECT 1 FROM json_each(body_json, '$.aliases') AS alias
          WHERE instr(?2, lower(alias.value)) > 0 OR instr(?3, alias.value) > 0))
        ORDER BY length(title) DESC, id LIMIT ?4`,
    )
      .all(JSON.stringify(scopes), plain(text), text, limit)
      .flatMap((row) => readEntry(row) ?? []);
  }

  /** The active entries that name one, by their titles. */
  naming(id: string, kind: KnowledgeKind): readonly KnowledgeEntry[] {
    return prepared(
      this.#db,
      `SELECT entries.* FROM ties JOIN entries ON entries.id = ties.entry
        WHERE ties.target = ? AND kind = ? AND lifecycle = 'active' ORDER BY title, id`,
    )
      .all(id, kind)
      .flatMap((row) => readEntry(row) ?? []);
  }

  countNaming(id: string, kind: KnowledgeKind): number {
    const row = prepared(
      this.#db,
      `SELECT count(*) AS count FROM ties JOIN entries ON entries.id = ties.entry
        WHERE ties.target = ? AND kind = ? AND lifecycle = 'active'`,
    ).get(id, kind);
    return row ? numberColumn(row, 'count') : 0;
  }

  countsByKind(scopes: readonly string[]): ReadonlyMap<string, Readonly<Record<KnowledgeKind, number>>> {
    const counts = new Map(scopes.map((scope) => [scope, { concept: 0, finding: 0 }]));
    const rows = prepared(
      this.#db,
      `SELECT scope, kind, count(*) AS count FROM entries WHERE scope IN (SELECT value FROM json_each(?))
        AND lifecycle = 'active' GROUP BY scope, kind`,
    ).all(JSON.stringify(scopes));
    for (const row of rows) {
      const known = counts.get(textColumn(row, 'scope'));
      if (known && (row.kind === 'concept' || row.kind === 'finding'))
        known[row.kind] = numberColumn(row, 'count');
    }
    return counts;
  }

  /** The id of another active concept of that title, however it is written. */
  conceptTitled(scope: string, title: string, besides: string): string | undefined {
    const row = prepared(
      this.#db,
      `SELECT id FROM entries WHERE scope = ? AND plain_title = ? AND kind = 'concept' AND lifecycle = 'active'
        AND id <> ? LIMIT 1`,
    ).get(scope, plain(title), besides);
    return row && textColumn(row, 'id');
  }

  /** The concept that an article is saved as; one that was retired has given it free. */
  articleConcept(scope: string, address: string): string | undefined {
    const row = prepared(
      this.#db,
      `SELECT concept FROM articles JOIN entries ON entries.id = concept
        WHERE articles.scope = ? AND address = ? AND lifecycle = 'active'`,
    ).get(scope, address);
    return row && textColumn(row, 'concept');
  }

  /** Writes a new entry, or the next revision of one; the caller's transaction holds all of it. */
  saveEntry(entry: KnowledgeEntry, { operation, actor, reason }: RevisionNote): void {
    const { id, scope, kind, revision, lifecycle, author, createdAt, updatedAt, body } = entry;
    const title = 'title' in body ? body.title : body.statement;
    const text = JSON.stringify(body);
    const [others, said] =
      'title' in body
        ? [body.aliases.join('\n'), body.explanation]
        : ['', [body.basis, body.conditions, body.relationship?.predicate].join('\n')];
    prepared(
      this.#db,
      `INSERT INTO entries (id, scope, kind, revision, lifecycle, author, created_at, updated_at, title, body_json,
        plain_title, plain_text) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET
        revision = excluded.revision, lifecycle = excluded.lifecycle, updated_at = excluded.updated_at,
        title = excluded.title, body_json = excluded.body_json, plain_title = excluded.plain_title,
        plain_text = excluded.plain_text`,
    ).run(
      ...[id, scope, kind, revision, lifecycle, author, createdAt, updatedAt, title, text],
      ...[plain(title), plain([title, others, said].join('\n'))],
    );
    prepared(
      this.#db,
      'INSERT INTO revisions (entry, revision, operation, body_json, actor, reason, at) VALUES (?, ?, ?, ?, ?, ?, ?)',
    ).run(id, revision, operation, text, actor, reason ?? null, updatedAt);
    prepared(this.#db, 'DELETE FROM ties WHERE entry = ?').run(id);
    for (const target of namedBy(entry)) {
      prepared(this.#db, 'INSERT OR IGNORE INTO ties (target, entry) VALUES (?, ?)').run(target, id);
    }
    prepared(this.#db, 'DELETE FROM words WHERE rowid = (SELECT rowid FROM entries WHERE id = ?)').run(id);
    if (lifecycle === 'retired') return;
    prepared(
      this.#db,
      `INSERT INTO words (rowid, title, others, text) VALUES ((SELECT rowid FROM entries WHERE id = ?), ?, ?, ?)`,
    ).run(id, title, others, said);
  }

  saveSources(entry: string, revision: number, sources: readonly KnowledgeSource[]): void {
    for (const [position, source] of sources.entries()) {
      prepared(
        this.#db,
        'INSERT INTO sources (entry, revision, position, source_json) VALUES (?, ?, ?, ?)',
      ).run(entry, revision, position, JSON.stringify(source));
    }
  }

  /** The evidence of an entry up to one of its revisions. */
  sources(entry: string, revision = Number.MAX_SAFE_INTEGER): readonly KnowledgeSource[] {
    return prepared(
      this.#db,
      'SELECT source_json FROM sources WHERE entry = ? AND revision <= ? ORDER BY revision, position',
    )
      .all(entry, revision)
      .flatMap((row) => jsonColumn(row, 'source_json', knowledgeSourceSchema) ?? []);
  }

  keepArticle(scope: string, address: string, concept: string): void {
    prepared(this.#db, 'INSERT OR REPLACE INTO articles (scope, address, concept) VALUES (?, ?, ?)').run(
      ...[scope, address, concept],
    );
  }

  /**
   * A page of the entries that hold all these words, the best first; where none does, of those that hold some, or the query
   * as it stands, which finds words of scripts without spaces.
   */
  search(scopes: readonly string[], query: string, from: number, limit: number): FoundEntries {
    // Quoted, a word says nothing to the search but itself.
    const words = (query.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).map((word) => `"${word}"*`);
    const within = JSON.stringify(scopes);
    for (const joined of words.length > 0 ? [words.join(' '), words.join(' OR ')] : []) {
      const total = this.#count(`FROM ${MATCHING}`, joined, within);
      if (total === 0) continue;
      const rows = prepared(
        this.#db,
        `SELECT ${HIT} FROM ${MATCHING} ORDER BY bm25(words, 10, 6, 1), entries.id LIMIT ? OFFSET ?`,
      ).all(joined, within, limit, from);
      return { total, hits: rows.map(readHit) };
    }
    const holding = `FROM entries WHERE instr(plain_text, ?) > 0 AND scope IN (SELECT value FROM json_each(?))
      AND lifecycle = 'active'`;
    const rows = prepared(this.#db, `SELECT ${HIT} ${holding} ORDER BY title, id LIMIT ? OFFSET ?`).all(
      ...[plain(query), within, limit, from],
    );
    return { total: this.#count(holding, plain(query), within), hits: rows.map(readHit) };
  }

  /** What a committed request wrote, for whoever sends it again. */
  doneRequest(actor: string, request: string): DoneRequest | undefined {
    const row = prepared(
      this.#db,
      'SELECT digest, ids_json FROM requests WHERE actor = ? AND request = ?',
    ).get(...[actor, request]);
    if (!row) return undefined;
    return { digest: textColumn(row, 'digest'), ids: jsonColumn(row, 'ids_json', z.array(z.string())) ?? [] };
  }

  keepRequest(actor: string, request: string, { digest, ids }: DoneRequest, at: number): void {
    prepared(
      this.#db,
      'INSERT INTO requests (actor, request, digest, ids_json, at) VALUES (?, ?, ?, ?, ?)',
    ).run(actor, request, digest, JSON.stringify(ids), at);
  }

  /** Keeps that a task's work used an entry, once for each revision. */
  keepUse(task: string, entry: string, revision: number, at: number): void {
    prepared(this.#db, 'INSERT OR IGNORE INTO uses (task, entry, revision, at) VALUES (?, ?, ?, ?)').run(
      ...[task, entry, revision, at],
    );
  }

  /** What a task's work used, the newest first. */
  uses(task: string): readonly { readonly entry: string; readonly revision: number; readonly at: number }[] {
    return prepared(this.#db, 'SELECT * FROM uses WHERE task = ? ORDER BY at DESC, rowid DESC')
      .all(task)
      .map((row) => ({
        entry: textColumn(row, 'entry'),
        revision: numberColumn(row, 'revision'),
        at: numberColumn(row, 'at'),
      }));
  }

  #count(from: string, ...values: readonly string[]): number {
    const row = prepared(this.#db, `SELECT count(*) AS count ${from}`).get(...values);
    return row ? numberColumn(row, 'count') : 0;
  }
}

/** The ids of the concepts that an entry names. */
export function namedBy({ body }: Pick<KnowledgeEntry, 'body'>): readonly string[] {
  if ('title' in body) return body.links.map(({ to }) => to);
  const { about, relationship } = body;
  return [...new Set([...about, ...(relationship ? [relationship.from, relationship.to] : [])])];
}

/** Words as they are compared: however they are written and spaced. */
function plain(words: string): string {
  return words.normalize('NFC').toLowerCase().trim();
}

function readHit(row: Row): KnowledgeHit {
  const kind = row.kind === 'concept' ? 'concept' : 'finding';
  return {
    id: textColumn(row, 'id'),
    kind,
    title: textColumn(row, 'title'),
    scope: textColumn(row, 'scope'),
  };
}

function readEntry(row: Row): KnowledgeEntry | undefined {
  const fields = {
    id: textColumn(row, 'id'),
    scope: textColumn(row, 'scope'),
    revision: numberColumn(row, 'revision'),
    lifecycle: row.lifecycle === 'retired' ? ('retired' as const) : ('active' as const),
    author: textColumn(row, 'author'),
    createdAt: numberColumn(row, 'created_at'),
    updatedAt: numberColumn(row, 'updated_at'),
  };
  if (row.kind === 'concept') {
    const body = jsonColumn(row, 'body_json', conceptBodySchema);
    return body && { ...fields, kind: 'concept', body };
  }
  const body = jsonColumn(row, 'body_json', findingBodySchema);
  return body && { ...fields, kind: 'finding', body };
}
