import type { AppDatabase } from '../appDatabase.ts';

/**
 * One step of the saved record's schema. Steps run in one transaction, with no view present, each once for
 * a file. They move every value exactly as saved, leave what they can't read, and change nothing on a file
 * that already has what they add.
 */
export interface Migration {
  readonly name: string;
  readonly run: (db: AppDatabase, now: number) => void;
}

/** Adds a column, unless the table has one of that name. */
export function addColumn(db: AppDatabase, table: string, column: string, type: string): void {
  const known = db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column);
  if (!known) db.exec(`ALTER TABLE "${table}" ADD COLUMN "${column}" ${type}`);
}
