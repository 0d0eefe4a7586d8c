import type { AppDatabase } from '../appDatabase.ts';

/**
 * One step of the saved record. Steps run in one transaction, with no view present, each once for a file.
 * A step moves every value exactly as saved, leaves what it can't read, invents no authority and no history,
 * and changes nothing on a file that already has what it adds.
 */
export interface Migration {
  /** Its place in the whole list, from 1; it never changes, and a saved file's ledger names it. */
  readonly version: number;
  readonly name: string;
  readonly run: (db: AppDatabase, now: number) => void;
}

/** A step that only runs SQL; every `CREATE` in it says `IF NOT EXISTS`. */
export function sqlStep(version: number, name: string, sql: string): Migration {
  return { version, name, run: (db) => db.exec(sql) };
}

/** A step that only adds columns: the SQL type by column, by table. */
export function columnStep(
  version: number,
  name: string,
  tables: Readonly<Record<string, Readonly<Record<string, string>>>>,
): Migration {
  return { version, name, run: (db) => addColumns(db, tables) };
}

export function addColumns(
  db: AppDatabase,
  tables: Readonly<Record<string, Readonly<Record<string, string>>>>,
): void {
  for (const [table, columns] of Object.entries(tables)) {
    for (const [column, type] of Object.entries(columns)) addColumn(db, table, column, type);
  }
}

/** Adds a column, unless the table has one of that name; answers whether it did. */
export function addColumn(db: AppDatabase, table: string, column: string, type: string): boolean {
  if (columnsOf(db, table).includes(column)) return false;
  db.exec(`ALTER TABLE "${table}" ADD COLUMN "${column}" ${type}`);
  return true;
}

export function columnsOf(db: AppDatabase, table: string): string[] {
  const columns = db.prepare('SELECT name FROM pragma_table_info(?) ORDER BY cid').all(table);
  return columns.map((column) => String(column.name));
}
