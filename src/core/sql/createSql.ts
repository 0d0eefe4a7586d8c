/*
 * Creates the SQL reader for the database file in the user data folder and hands it to the closing
 * stack, which disposes of it at the end.
 */
import { join } from 'node:path';
import type { HostCapabilities } from '../host.ts';
import { DATABASE_FILE } from '../storage/database.ts';
import { SqlReader } from './sqlReader.ts';

export interface SqlGround {
  readonly host: Pick<HostCapabilities, 'app' | 'queryProcess'>;
  readonly closing: AsyncDisposableStack;
}

export function createSql({ host, closing }: SqlGround) {
  const sql = new SqlReader(host.queryProcess, join(host.app.userDataDir, DATABASE_FILE));
  return { sql: closing.adopt(sql, (child) => child.dispose()) };
}
