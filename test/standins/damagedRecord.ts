import { closeSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { DATABASE_FILE } from '../../src/core/storage/database.ts';

const PAGE_BYTES = 4_096;

/** Writes noise over the first page of a table or index, as a failing disk does. Whatever lies beside the file stays. */
export function damageRecord(folder: string, part: string): void {
  const path = join(folder, DATABASE_FILE);
  const db = new DatabaseSync(`file:${path}?immutable=1`, { readOnly: true });
  const page = db.prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?').get(part)?.rootpage;
  db.close();
  const file = openSync(path, 'r+');
  writeSync(file, Buffer.alloc(PAGE_BYTES, 0xa5), 0, PAGE_BYTES, (Number(page) - 1) * PAGE_BYTES);
  closeSync(file);
}
