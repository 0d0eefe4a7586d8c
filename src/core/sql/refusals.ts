import { constants } from 'node:sqlite';
import type { SqlAnswer, SqlRefusal } from '../../shared/records/sql.ts';

export type Refused = Extract<SqlAnswer, { refused: SqlRefusal }>;

export function notReadonly(): Refused {
  return { refused: 'sql_not_readonly', message: 'Only one statement that reads can run here.' };
}

export function notDeclared(name: string): Refused {
  return { refused: 'sql_view_not_declared', message: `This query may not read ${name}.` };
}

/** What a statement does when all that it does is read. Everything else changes, attaches or asks about the file. */
export const READ_ACTIONS: ReadonlySet<number> = new Set([
  constants.SQLITE_SELECT,
  constants.SQLITE_READ,
  constants.SQLITE_FUNCTION,
  constants.SQLITE_RECURSIVE,
]);
