import { type SqlAnswer, type SqlRequest, sqlAnswerSchema } from '../../shared/records/sql.ts';
import { ReadingChild, type ReadingTimeouts } from '../common/readingChild.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { HostChildSpawner } from '../host.ts';

/** A query that takes longer is ended with its process, so it must leave time for those that wait behind it. */
export const SQL_TIMEOUTS: ReadingTimeouts = { openMs: 10_000, answerMs: 5_000 };

/** Hands the SQL of panels and cards to the query process, one at a time. */
export class SqlReader {
  readonly #child: ReadingChild;

  constructor(spawner: HostChildSpawner | undefined, path: string, timeouts = SQL_TIMEOUTS) {
    this.#child = new ReadingChild({ spawner, path, name: 'The query process', timeouts });
  }

  query(request: SqlRequest): Promise<SqlAnswer> {
    return this.#child.ask(request, sqlAnswerSchema);
  }

  dispose(): void {
    this.#child.dispose();
  }
}

export function sqlHandlers(sql: SqlReader) {
  return handlers({ 'amx:plugins:sql': (request) => sql.query(request) });
}
