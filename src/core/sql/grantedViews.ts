import { constants, DatabaseSync } from 'node:sqlite';
import { SQL_VIEWS } from '../../shared/sql.ts';
import { notDeclared, notReadonly, READ_ACTIONS, type Refused } from './refusals.ts';

/** What exists for a query: the published views, and the engine's functions that make rows of their arguments. */
const READABLE: ReadonlySet<string> = new Set([...SQL_VIEWS, 'json_each', 'json_tree']);
/** The engine's own tables about a file, beside those that it lists as modules. */
const ENGINE_TABLE = /^(?:sqlite|pragma)_/;

const UNKNOWN_TABLE = /^no such table: (.+)$/;
const WRITES_A_VIEW = /^cannot modify .+ because it is a view$/;

/**
 * Tells whether a statement keeps to its grant by compiling it where nothing but the granted views exists. What the
 * engine reports while it compiles against the record itself can't tell: a query may give a part of itself the name of
 * a view, and the tables read there are then reported as that view's.
 */
export class GrantedViews {
  readonly #definitions: ReadonlyMap<string, string>;
  readonly #modules: ReadonlySet<unknown>;

  constructor(record: DatabaseSync) {
    this.#definitions = new Map(SQL_VIEWS.map((view) => [view, emptyView(record, view)]));
    const modules = record.prepare('SELECT name FROM pragma_module_list').all();
    this.#modules = new Set(modules.map(({ name }) => name));
  }

  /** Why the statement may not run with this grant, if so; throws for one with a mistake in it. */
  refusal(sql: string, granted: readonly string[]): Refused | undefined {
    let denied: Refused | undefined;
    const db = new DatabaseSync(':memory:');
    try {
      for (const view of new Set(granted)) db.exec(this.#definitions.get(view) ?? '');
      db.setAuthorizer((action, name, column) => {
        if (!READ_ACTIONS.has(action)) denied ??= notReadonly();
        else if (action === constants.SQLITE_READ && !this.#mayRead(`${name}`, column)) {
          denied ??= notDeclared(`${name}`);
        }
        return denied === undefined ? constants.SQLITE_OK : constants.SQLITE_DENY;
      });
      db.prepare(sql);
      return undefined;
    } catch (error) {
      const refused = denied ?? refusalIn(error instanceof Error ? error.message : '');
      if (refused === undefined) throw error;
      return refused;
    } finally {
      db.close();
    }
  }

  /** A part of the query is reported by its own name where nothing of it but its rows is used. */
  #mayRead(table: string, column: string | null): boolean {
    const name = table.toLowerCase();
    return READABLE.has(name) || (column === '' && !ENGINE_TABLE.test(name) && !this.#modules.has(name));
  }
}

function refusalIn(message: string): Refused | undefined {
  if (WRITES_A_VIEW.test(message)) return notReadonly();
  const unknown = UNKNOWN_TABLE.exec(message)?.[1];
  return unknown === undefined ? undefined : notDeclared(unknown);
}

/** The view with its columns and nothing behind it. */
function emptyView(record: DatabaseSync, view: string): string {
  const columns = record.prepare(`SELECT * FROM ${view}`).columns();
  return `CREATE VIEW ${view} AS SELECT ${columns.map(({ name }) => `NULL AS "${name}"`).join(', ')}`;
}
