import { join } from 'node:path';
import { AppDatabase } from './appDatabase.ts';
import { assertKnownLedger, assertSavedDataCompatible, DATABASE_FILE } from './compatibility.ts';
import { DATABASE_VERSION, MIGRATIONS } from './migrations/index.ts';

export { AppDatabase } from './appDatabase.ts';
export { assertSavedDataCompatible, DATABASE_FILE, UnsupportedSavedDataError } from './compatibility.ts';
export { DATABASE_VERSION } from './migrations/index.ts';

/**
 * Opens the folder's record, made when there is none, and brings it up to `version`. A folder this build
 * can't read is refused with `UnsupportedSavedDataError` before anything in it changes.
 */
export function openDatabase(folder: string, version = DATABASE_VERSION): AppDatabase {
  assertSavedDataCompatible(folder);
  const db = new AppDatabase(join(folder, DATABASE_FILE));
  try {
    db.exec('PRAGMA journal_mode = WAL');
    migrate(db, version);
  } catch (error) {
    db.close();
    throw error;
  }
  return db;
}

/** A throwaway record with the same tables. */
export function openInMemoryDatabase(version = DATABASE_VERSION): AppDatabase {
  const db = new AppDatabase(':memory:');
  migrate(db, version);
  return db;
}

/**
 * Steps, ledger and views change in one transaction, so a stopped upgrade leaves the file as it was. The
 * views are away meanwhile: a step reads the tables themselves, and may change what a view reads.
 */
function migrate(db: AppDatabase, version: number): void {
  db.transaction(() => {
    assertKnownLedger(db);
    db.exec('CREATE TABLE IF NOT EXISTS schema_migrations (version INTEGER PRIMARY KEY)');
    const newest = Number(
      db.prepare('SELECT max(version) AS version FROM schema_migrations').get()?.version ?? 0,
    );
    if (newest >= version) return;
    const now = Date.now();
    const record = db.prepare('INSERT INTO schema_migrations (version) VALUES (?)');
    MIGRATIONS.slice(newest, version).forEach((migration, index) => {
      migration.run(db, now);
      record.run(newest + index + 1);
    });
  });
}
