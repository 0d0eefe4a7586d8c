import { existsSync } from 'node:fs';
import { sep } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { dataPath } from '../common/dataFolder.ts';
import { DATABASE_FILE } from '../storage/compatibility.ts';
import { PATH_COLUMNS } from '../storage/dataFolder/savedPaths.ts';
import { type Moved, movedPlace } from './gitLinks.ts';

/** Has the record name the places of its folder where they are now, all at once. */
export function rewriteRecordPaths(moved: Moved): void {
  const file = dataPath(moved.to, DATABASE_FILE);
  if (!existsSync(file)) return;
  const db = new DatabaseSync(file);
  try {
    db.exec('PRAGMA synchronous = FULL; BEGIN IMMEDIATE');
    for (const [table, columns] of Object.entries(PATH_COLUMNS)) {
      for (const column of columns) rewriteColumn(db, table, column, moved);
    }
    db.exec('COMMIT');
  } finally {
    db.close();
  }
}

function rewriteColumn(db: DatabaseSync, table: string, column: string, moved: Moved): void {
  // An older record has not every table yet.
  const isThere = db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column);
  if (!isThere) return;
  const rows = db.prepare(
    `SELECT DISTINCT "${column}" AS value FROM "${table}" WHERE typeof("${column}") = 'text' AND instr("${column}", ?) > 0`,
  );
  const write = db.prepare(`UPDATE "${table}" SET "${column}" = ? WHERE "${column}" = ?`);
  for (const from of moved.from) {
    for (const { value } of rows.all(inJson(from))) {
      const after = rewritten(String(value), moved);
      if (after !== value) write.run(after, String(value));
    }
  }
}

/** The value names a place, or holds some as whole texts of its JSON. All else of it stays as it was written. */
function rewritten(value: string, moved: Moved): string {
  const place = movedPlace(value, moved);
  if (place !== undefined) return place;
  let text = value;
  for (const from of moved.from) {
    const [before, after] = [inJson(from), inJson(moved.to)];
    for (const next of ['"', inJson(sep)]) {
      text = text.replaceAll(`"${before}${next}`, () => `"${after}${next}`);
    }
  }
  return text;
}

function inJson(text: string): string {
  return JSON.stringify(text).slice(1, -1);
}
