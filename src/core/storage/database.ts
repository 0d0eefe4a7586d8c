import { join } from 'node:path';
import { AppDatabase } from './appDatabase.ts';
import { assertSavedDataCompatible, DATABASE_FILE } from './compatibility.ts';
import { migrate } from './migrate.ts';
import { DATABASE_VERSION } from './migrations/index.ts';

export { AppDatabase } from './appDatabase.ts';
export {
  asSavedDataRefusal,
  assertSavedDataCompatible,
  DATABASE_FILE,
  UnsupportedSavedDataError,
} from './compatibility.ts';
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
    db.serve();
  } catch (error) {
    db.close();
    throw error;
  }
  return db;
}

const emptyRecords = new Map<number, Uint8Array>();

/** A throwaway record with the same tables. Only the first of a version runs the steps. */
export function openInMemoryDatabase(version = DATABASE_VERSION): AppDatabase {
  const empty = emptyRecords.get(version);
  if (empty) return new AppDatabase(':memory:', empty);
  const db = new AppDatabase(':memory:');
  migrate(db, version);
  emptyRecords.set(version, db.image());
  return db;
}
