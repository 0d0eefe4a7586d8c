import { constants, DatabaseSync, type SQLOutputValue, type StatementSync } from 'node:sqlite';
import type { SqlAnswer, SqlRequest, SqlValue } from '../../shared/records/sql.ts';
import { GrantedViews } from './grantedViews.ts';
import { notDeclared, notReadonly, READ_ACTIONS, type Refused } from './refusals.ts';

/** The most rows of one answer, and about how many characters they may take together. */
export const SQL_ROWS_MAX = 5_000;
const ANSWER_CHARS_MAX = 4_000_000;
/** The largest text or row that a query may make. */
const VALUE_BYTES_MAX = 16_000_000;

/**
 * Answers the SQL of panels and cards over a database that the core writes. Whatever the text says, it reads no more
 * than the published views it was granted, and changes nothing.
 */
export class SqlEngine {
  readonly #db: DatabaseSync;
  readonly #views: GrantedViews;
  /** What of the statement that is being compiled was refused first. */
  #denied: Refused | undefined;

  constructor(path: string) {
    this.#db = new DatabaseSync(path, {
      readOnly: true,
      allowExtension: false,
      defensive: true,
      timeout: 1_000,
      limits: { length: VALUE_BYTES_MAX },
    });
    this.#db.exec('PRAGMA query_only = ON');
    this.#views = new GrantedViews(this.#db);
    this.#db.setAuthorizer((action, name) => {
      if (!READ_ACTIONS.has(action)) this.#denied ??= notReadonly();
      else if (action === constants.SQLITE_READ && name?.toLowerCase().startsWith('sqlite_')) {
        this.#denied ??= notDeclared(name);
      }
      return this.#denied === undefined ? constants.SQLITE_OK : constants.SQLITE_DENY;
    });
  }

  /** Throws for a statement that is neither refused nor can be run, such as one with a mistake in it. */
  query({ sql, params = [], views }: SqlRequest): SqlAnswer {
    const statement = this.#compile(sql);
    const refused = this.#denied ?? this.#views.refusal(sql, views);
    if (refused !== undefined) return refused;
    if (statement instanceof Error) throw statement;
    try {
      return answerOf(statement, params);
    } catch (error) {
      // Some statements compile others while they run.
      if (this.#denied !== undefined) return this.#denied;
      throw error;
    }
  }

  close(): void {
    this.#db.close();
  }

  /** What is wrong with a text is told only once it is known to keep to its grant. */
  #compile(sql: string): StatementSync | Error {
    this.#denied = undefined;
    try {
      return this.#db.prepare(sql, { returnArrays: true });
    } catch (error) {
      return error instanceof Error ? error : new Error(String(error));
    }
  }
}

function answerOf(statement: StatementSync, params: readonly SqlValue[]): SqlAnswer {
  // A number that can't be read ends the reading half-way, and the connection would go on seeing the record of then.
  statement.setReadBigInts(true);
  const columns = statement.columns().map(({ name }) => name);
  const rows: SqlValue[][] = [];
  let chars = 0;
  for (const row of statement.iterate(...params)) {
    const values = Object.values(row).map(plainValue);
    chars += JSON.stringify(values).length;
    if (rows.length === SQL_ROWS_MAX || chars > ANSWER_CHARS_MAX) return { columns, rows, truncated: true };
    rows.push(values);
  }
  return { columns, rows, truncated: false };
}

/** A value as JSON holds it: bytes as their hexadecimal digits, and no number that it can't hold exactly. */
function plainValue(value: SQLOutputValue): SqlValue {
  if (value instanceof Uint8Array) return Buffer.from(value).toString('hex');
  if (typeof value === 'bigint') return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  return typeof value === 'number' && !Number.isFinite(value) ? null : value;
}
