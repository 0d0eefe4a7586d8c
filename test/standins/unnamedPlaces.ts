import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { DATABASE_FILE } from '../../src/core/storage/compatibility.ts';
import { dataOwnerOf, PATH_COLUMNS } from '../../src/core/storage/dataFolder/savedPaths.ts';

/** What a home keeps in its data folder under names that nobody listed, and columns with places there that nobody did. */
export function unnamedPlaces(folder: string): readonly string[] {
  const names = readdirSync(folder).filter((name) => dataOwnerOf(name) === undefined);
  const db = new DatabaseSync(join(folder, DATABASE_FILE), { readOnly: true });
  try {
    const columns = db
      .prepare(
        `SELECT tables.name AS home, columns.name FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
         WHERE tables.type = 'table'`,
      )
      .all();
    const unlisted = columns.filter(({ home, name }) => {
      if (PATH_COLUMNS[String(home)]?.includes(String(name))) return false;
      const rows = db
        .prepare(`SELECT "${name}" AS value FROM "${home}" WHERE instr("${name}", ?)`)
        .all(folder);
      return rows.some(({ value }) => holdsPlace(String(value), folder));
    });
    return [...names, ...unlisted.map(({ home, name }) => `${home}.${name}`)];
  } finally {
    db.close();
  }
}

/** Whether a value is a place in the folder, or JSON with one. Words that name a file are none. */
function holdsPlace(value: string, folder: string): boolean {
  if (value.startsWith(folder)) return !/\s/.test(value);
  let found = false;
  try {
    JSON.parse(value, (_key, within) => {
      if (typeof within === 'string' && within !== value && holdsPlace(within, folder)) found = true;
      return within;
    });
  } catch {
    return false;
  }
  return found;
}
