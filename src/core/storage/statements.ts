import type { StatementSync } from 'node:sqlite';

/** What prepares statements: the record's own handle, or a reader's. */
export interface StatementSource {
  prepare(sql: string): StatementSync;
}

const statements = new WeakMap<StatementSource, Map<string, StatementSync>>();

/**
 * The one prepared statement of a text on a handle. Texts must come from constants, never from values, or
 * the map grows for ever. A statement being iterated starts over when it is run again: read it with `all`.
 * A whole number that could not be read back is refused before anything is written.
 */
export function prepared(db: StatementSource, sql: string): StatementSync {
  let known = statements.get(db);
  if (!known) {
    known = new Map();
    statements.set(db, known);
  }
  let statement = known.get(sql);
  if (!statement) {
    statement = refusingUnsafe(db.prepare(sql));
    known.set(sql, statement);
  }
  return statement;
}

/** SQLite keeps whole numbers that JavaScript can't hold, and no row with one can be read again. */
function refusingUnsafe(statement: StatementSync): StatementSync {
  const { run, get, all } = statement;
  return Object.assign(statement, { run: checked(run), get: checked(get), all: checked(all) });
}

/** The same method, which looks at its values first: each by itself, or several by their names. */
function checked<Method extends StatementSync['run' | 'get' | 'all']>(method: Method): Method {
  return new Proxy(method, {
    apply(target, statement, values: readonly unknown[]) {
      for (const value of values) {
        if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
          Object.values(value).forEach(refuseUnsafe);
        } else refuseUnsafe(value);
      }
      return Reflect.apply(target, statement, values);
    },
  });
}

function refuseUnsafe(value: unknown): void {
  if (typeof value === 'number' && Number.isInteger(value) && !Number.isSafeInteger(value)) {
    throw new RangeError(`${value} is too large a number to be kept.`);
  }
}
