import type { AppDatabase } from '../storage/appDatabase.ts';
import { numberColumn, optionalText, type Row, textColumn } from '../storage/columns.ts';
import { prepared } from '../storage/statements.ts';

/** A rule of work. */
export interface StandingDirection {
  readonly id: string;
  readonly scope: string;
  readonly text: string;
  readonly revision: number;
  readonly retired: boolean;
  /** The captain's own words, or the steerwright's judgement. */
  readonly origin: 'captain' | 'steerwright';
  /** Where the captain said just this. */
  readonly heard?: string;
  readonly reason?: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export type DirectionRevision = Pick<
  StandingDirection,
  'revision' | 'text' | 'heard' | 'reason' | 'updatedAt'
>;

export const DIRECTION_TABLES = `CREATE TABLE directions (id TEXT PRIMARY KEY, scope TEXT NOT NULL, text TEXT NOT NULL,
    revision INTEGER NOT NULL, retired INTEGER NOT NULL, origin TEXT NOT NULL, heard TEXT, reason TEXT,
    created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
  CREATE TABLE direction_revisions (direction TEXT NOT NULL, revision INTEGER NOT NULL, text TEXT NOT NULL,
    retired INTEGER NOT NULL, heard TEXT, reason TEXT, actor TEXT NOT NULL, at INTEGER NOT NULL,
    PRIMARY KEY (direction, revision));`;

/** The rows of the standing directions, in the file of the knowledge collection. */
export class DirectionStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  get(id: string): StandingDirection | undefined {
    const row = prepared(this.#db, 'SELECT * FROM directions WHERE id = ?').get(id);
    return row && readDirection(row);
  }

  /** Those that hold, the oldest first. */
  list(scopes: readonly string[]): readonly StandingDirection[] {
    return prepared(
      this.#db,
      `SELECT * FROM directions WHERE scope IN (SELECT value FROM json_each(?)) AND retired = 0 ORDER BY created_at, rowid`,
    )
      .all(JSON.stringify(scopes))
      .map(readDirection);
  }

  /** The newest first. */
  revisions(id: string): readonly DirectionRevision[] {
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

  save(direction: StandingDirection, actor: string): void {
    const { id, scope, text, revision, retired, origin, heard, reason, createdAt, updatedAt } = direction;
    const [mark, why, gone] = [heard ?? null, reason ?? null, Number(retired)];
    this.#db.transaction(() => {
      prepared(
        this.#db,
        `INSERT INTO directions (id, scope, text, revision, retired, origin, heard, reason, created_at, updated_at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET text = excluded.text,
          revision = excluded.revision, retired = excluded.retired, origin = excluded.origin, heard = excluded.heard,
          reason = excluded.reason, updated_at = excluded.updated_at`,
      ).run(...[id, scope, text, revision, gone], ...[origin, mark, why, createdAt, updatedAt]);
      prepared(
        this.#db,
        `INSERT INTO direction_revisions (direction, revision, text, retired, heard, reason, actor, at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(...[id, revision, text, gone], ...[mark, why, actor, updatedAt]);
    });
  }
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
