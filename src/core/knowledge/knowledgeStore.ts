// Waits for the knowledge that agents keep.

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
import { jsonColumn, numberColumn, optionalText, type Row, textColumn } from '../storage/columns.ts';
import { prepared } from '../storage/statements.ts';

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
}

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

export interface StandingDirection {
  readonly id: string;
  readonly scope: string;
  readonly text: string;
  readonly revision: number;
  readonly retired: boolean;
  /** The captain's own words, or the steerwright's judgement. */
  readonly origin: 'captain' | 'steerwright';
  /** Where the captain's words were heard. */
  readonly heard?: string;
  readonly reason?: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}

const TABLES = `
  CREATE TABLE entries (id TEXT PRIMARY KEY, scope TEXT NOT NULL, kind TEXT NOT NULL, revision INTEGER NOT NULL,
    lifecycle TEXT NOT NULL, author TEXT NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
    title TEXT NOT NULL COLLATE NOCASE, body_json TEXT NOT NULL);
  CREATE INDEX entries_listed ON entries (scope, kind, lifecycle, title);
  CREATE TABLE revisions (entry TEXT NOT NULL, revision INTEGER NOT NULL, operation TEXT NOT NULL, body_json TEXT NOT NULL,
    actor TEXT NOT NULL, reason TEXT, at INTEGER NOT NULL, PRIMARY KEY (entry, revision));
  CREATE TABLE sources (entry TEXT NOT NULL, revision INTEGER NOT NULL, position INTEGER NOT NULL, source_json TEXT NOT NULL,
    PRIMARY KEY (entry, revision, position));
  CREATE TABLE articles (scope TEXT NOT NULL, address TEXT NOT NULL, concept TEXT NOT NULL, PRIMARY KEY (scope, address));
  CREATE TABLE requests (actor TEXT NOT NULL, request TEXT NOT NULL, ids_json TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (actor, request));
  CREATE TABLE uses (task TEXT NOT NULL, entry TEXT NOT NULL, revision INTEGER NOT NULL, at INTEGER NOT NULL,
    PRIMARY KEY (task, entry, revision));
  CREATE TABLE directions (id TEXT PRIMARY KEY, scope TEXT NOT NULL, text TEXT NOT NULL, revision INTEGER NOT NULL,
    retired INTEGER NOT NULL, origin TEXT NOT NULL, heard TEXT, reason TEXT, created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL);
  CREATE TABLE direction_revisions (direction TEXT NOT NULL, revision INTEGER NOT NULL, text TEXT NOT NULL, retired INTEGER NOT NULL,
    heard TEXT, reason TEXT, actor TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (direction, revision));
  CREATE VIRTUAL TABLE words USING fts5 (entry UNINDEXED, scope UNINDEXED, title, others, text,
    tokenize = 'unicode61 remove_diacritics 2');
  PRAGMA user_version = ${VERSION};
`;

/** The one handle of the knowledge collection, in a file of its own beside the main record. */
export class KnowledgeStore {
  readonly #db: AppDatabase;

  private constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** Opens the folder's collection, or makes it. One that this version can't read is left as it is. */
  static open(folder: string): KnowledgeStore {
    const file = join(folder, FILE);
    const isNew = !existsSync(file);
    if (isNew) mkdirSync(folder, { recursive: true, mode: 0o700 });
    let db: AppDatabase | undefined;
    try {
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

  /** The active entries of a kind, by their titles. */
  listed(scopes: readonly string[], kind: KnowledgeKind, limit = -1): readonly KnowledgeEntry[] {
    return prepared(
      this.#db,
      `SELECT * FROM entries WHERE scope IN (SELECT value FROM json_each(?)) AND kind = ? AND lifecycle = 'active'
        ORDER BY title, id LIMIT ?`,
    )
      .all(JSON.stringify(scopes), kind, limit)
      .flatMap((row) => readEntry(row) ?? []);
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

  conceptTitled(scope: string, title: string): KnowledgeEntry | undefined {
    const row = prepared(
      this.#db,
      `SELECT * FROM entries WHERE scope = ? AND kind = 'concept' AND lifecycle = 'active' AND title = ? LIMIT 1`,
    ).get(scope, title);
    return row && readEntry(row);
  }

  articleConcept(scope: string, address: string): string | undefined {
    const row = prepared(this.#db, 'SELECT concept FROM articles WHERE scope = ? AND address = ?').get(
      scope,
      address,
    );
    return row && textColumn(row, 'concept');
  }

  /** Writes a new entry, or the next revision of one; the caller's transaction holds all of it. */
  saveEntry(entry: KnowledgeEntry, { operation, actor, reason }: RevisionNote): void {
    const { id, scope, kind, revision, lifecycle, author, createdAt, updatedAt, body } = entry;
    const title = 'title' in body ? body.title : body.statement;
    const text = JSON.stringify(body);
    prepared(
      this.#db,
      `INSERT INTO entries (id, scope, kind, revision, lifecycle, author, created_at, updated_at, title, body_json)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET revision = excluded.revision,
        lifecycle = excluded.lifecycle, updated_at = excluded.updated_at, title = excluded.title, body_json = excluded.body_json`,
    ).run(id, scope, kind, revision, lifecycle, author, createdAt, updatedAt, title, text);
    prepared(
      this.#db,
      'INSERT INTO revisions (entry, revision, operation, body_json, actor, reason, at) VALUES (?, ?, ?, ?, ?, ?, ?)',
    ).run(id, revision, operation, text, actor, reason ?? null, updatedAt);
    prepared(this.#db, 'DELETE FROM words WHERE entry = ?').run(id);
    if (lifecycle === 'retired') return;
    const [others, said] =
      'title' in body
        ? [body.aliases.join('\n'), body.explanation]
        : ['', [body.basis, body.conditions, body.relationship?.predicate].join('\n')];
    prepared(this.#db, 'INSERT INTO words (entry, scope, title, others, text) VALUES (?, ?, ?, ?, ?)').run(
      ...[id, scope, title, others, said],
    );
  }

  saveSources(entry: string, revision: number, sources: readonly KnowledgeSource[]): void {
    for (const [position, source] of sources.entries()) {
      prepared(
        this.#db,
        'INSERT INTO sources (entry, revision, position, source_json) VALUES (?, ?, ?, ?)',
      ).run(entry, revision, position, JSON.stringify(source));
    }
  }

  /** The evidence of an entry, of all its revisions. */
  sources(entry: string): readonly KnowledgeSource[] {
    return prepared(this.#db, 'SELECT source_json FROM sources WHERE entry = ? ORDER BY revision, position')
      .all(entry)
      .flatMap((row) => jsonColumn(row, 'source_json', knowledgeSourceSchema) ?? []);
  }

  keepArticle(scope: string, address: string, concept: string): void {
    prepared(this.#db, 'INSERT OR IGNORE INTO articles (scope, address, concept) VALUES (?, ?, ?)').run(
      ...[scope, address, concept],
    );
  }

  /** The entries that hold all these words, the best first; where none does, those that hold some. */
  search(scopes: readonly string[], query: string): readonly KnowledgeEntry[] {
    // Quoted, a word says nothing to the search but itself.
    const words = (query.match(/[\p{L}\p{N}]+/gu) ?? []).map((word) => `"${word}"*`);
    for (const joined of [words.join(' '), words.join(' OR ')]) {
      if (joined === '') return [];
      const rows = prepared(
        this.#db,
        `SELECT entries.* FROM words JOIN entries ON entries.id = words.entry
          WHERE words MATCH ? AND words.scope IN (SELECT value FROM json_each(?)) ORDER BY bm25(words, 0, 0, 10, 6, 1), entries.id`,
      ).all(joined, JSON.stringify(scopes));
      if (rows.length > 0) return rows.flatMap((row) => readEntry(row) ?? []);
    }
    return [];
  }

  /** The entries that a committed request wrote, for whoever sends it again. */
  doneRequest(actor: string, request: string): readonly string[] | undefined {
    const row = prepared(this.#db, 'SELECT ids_json FROM requests WHERE actor = ? AND request = ?').get(
      ...[actor, request],
    );
    return row && jsonColumn(row, 'ids_json', z.array(z.string()));
  }

  keepRequest(actor: string, request: string, ids: readonly string[], at: number): void {
    prepared(this.#db, 'INSERT INTO requests (actor, request, ids_json, at) VALUES (?, ?, ?, ?)').run(
      ...[actor, request, JSON.stringify(ids), at],
    );
  }

  direction(id: string): StandingDirection | undefined {
    const row = prepared(this.#db, 'SELECT * FROM directions WHERE id = ?').get(id);
    return row && readDirection(row);
  }

  /** The oldest first. */
  directions(scopes: readonly string[]): readonly StandingDirection[] {
    return prepared(
      this.#db,
      `SELECT * FROM directions WHERE scope IN (SELECT value FROM json_each(?)) AND retired = 0 ORDER BY created_at, rowid`,
    )
      .all(JSON.stringify(scopes))
      .map(readDirection);
  }

  directionRevisions(
    id: string,
  ): readonly Pick<StandingDirection, 'revision' | 'text' | 'heard' | 'reason' | 'updatedAt'>[] {
    return prepared(this.#db, 'SELECT * FROM direction_revisions WHERE direction = ? ORDER BY revision DESC')
      .all(id)
      .map((row) => ({
        revision: numberColumn(row, 'revision'),
        text: textColumn(row, 'text'),
        updatedAt: numberColumn(row, 'at'),
        ...optional(row, 'heard'),
        ...optional(row, 'reason'),
      }));
  }

  saveDirection(direction: StandingDirection, actor: string): void {
    const { id, scope, text, revision, retired, origin, heard, reason, createdAt, updatedAt } = direction;
    this.#db.transaction(() => {
      prepared(
        this.#db,
        `INSERT INTO directions (id, scope, text, revision, retired, origin, heard, reason, created_at, updated_at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET text = excluded.text,
          revision = excluded.revision, retired = excluded.retired, origin = excluded.origin, heard = excluded.heard,
          reason = excluded.reason, updated_at = excluded.updated_at`,
      ).run(
        id,
        scope,
        text,
        revision,
        Number(retired),
        origin,
        heard ?? null,
        reason ?? null,
        createdAt,
        updatedAt,
      );
      prepared(
        this.#db,
        `INSERT INTO direction_revisions (direction, revision, text, retired, heard, reason, actor, at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(id, revision, text, Number(retired), heard ?? null, reason ?? null, actor, updatedAt);
    });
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

function readDirection(row: Row): StandingDirection {
  return {
    id: textColumn(row, 'id'),
    scope: textColumn(row, 'scope'),
    text: textColumn(row, 'text'),
    revision: numberColumn(row, 'revision'),
    retired: row.retired === 1,
    origin: row.origin === 'captain' ? 'captain' : 'steerwright',
    createdAt: numberColumn(row, 'created_at'),
    updatedAt: numberColumn(row, 'updated_at'),
    ...optional(row, 'heard'),
    ...optional(row, 'reason'),
  };
}

function optional<Name extends string>(row: Row, name: Name): { readonly [Key in Name]?: string } {
  const value = optionalText(row, name);
  // One field of that name, or none.
  return (value === undefined ? {} : { [name]: value }) as { readonly [Key in Name]?: string };
}
