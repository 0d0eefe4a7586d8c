import type { StatementSync } from 'node:sqlite';

/** What prepares statements: the record's own handle, or a reader's. */
export interface StatementSource {
  prepare(sql: string): StatementSync;
}

const statements = new WeakMap<StatementSource, Map<string, StatementSync>>();

/**
 * The one prepared statement of a text on a handle. Texts must come from constants, never from values, or
 * the map grows for ever. A statement being iterated starts over when it is run again: read it with `all`.
 */
export function prepared(db: StatementSource, sql: string): StatementSync {
  let known = statements.get(db);
  if (!known) {
    known = new Map();
    statements.set(db, known);
  }
  let statement = known.get(sql);
  if (!statement) {
    statement = db.prepare(sql);
    known.set(sql, statement);
  }
  return statement;
}
