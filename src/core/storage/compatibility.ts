import {
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  statSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import {
  dataFolderDamaged,
  dataFolderForeign,
  dataFolderNewer,
  dataFolderNoRoom,
} from '../../shared/i18n/messages.ts';
import type { DataName } from '../common/dataFolder.ts';
import { DATABASE_VERSION } from './migrations/index.ts';
import { isDamaged, isNoRoom, sqliteCode } from './recordFaults.ts';

export const DATABASE_FILE = 'steerwright.db' satisfies DataName;
/** Says how the record is saved; written once a start has gone well. */
export const FORMAT_MARKER = 'saved-data-format.json' satisfies DataName;

/** SQLite's codes for a file that is no database, a broken one, one with other tables, and a disk that can't read it. */
const FILE_FAULTS: ReadonlySet<number> = new Set([1, 11, 26, 266, 522, 8_202, 8_458]);

/** The data folder's record is damaged, isn't this app's, or was written by a newer release. */
export class UnsupportedSavedDataError extends Error {
  readonly code = 'unsupported-saved-data';

  constructor(message: string, cause?: unknown) {
    super(message, { cause });
    this.name = 'UnsupportedSavedDataError';
  }
}

/**
 * Throws when this build can't open the folder's record. Nothing in the folder is made, changed or removed. Trouble
 * around the file, such as a full disk, says nothing of the saved work and is an ordinary error. After a run that never
 * closed the record, all of its pages are looked at: what a crash damaged must not be written on.
 */
export function assertSavedDataCompatible(folder: string): void {
  const file = join(folder, DATABASE_FILE);
  if (!existsSync(file)) return;
  let newest: number;
  try {
    newest = glance(folder, (db) => {
      const version = assertKnownLedger(db, file);
      if (!wasClosed(file)) assertWhole(db, file);
      return version;
    });
  } catch (error) {
    const isFault = FILE_FAULTS.has(sqliteCode(error));
    if (isFault) throw new UnsupportedSavedDataError(dataFolderDamaged({ file }), error);
    if (isNoRoom(error)) throw new Error(dataFolderNoRoom({ folder }), { cause: error });
    throw error;
  }
  // A start has gone well here, so the record had tables.
  if (newest === 0 && existsSync(join(folder, FORMAT_MARKER))) {
    throw new UnsupportedSavedDataError(dataFolderDamaged({ file }));
  }
}

/** The refusal of a damaged record, where that is what stopped a start; else the same error. */
export function asSavedDataRefusal(error: unknown, folder: string): unknown {
  if (!isDamaged(error)) return error;
  return new UnsupportedSavedDataError(dataFolderDamaged({ file: join(folder, DATABASE_FILE) }), error);
}

/** Closing the record empties its log, and takes it away. */
function wasClosed(file: string): boolean {
  const real = realpathSync(file);
  return ['-wal', '-journal'].every((log) => !statSync(`${real}${log}`, { throwIfNoEntry: false })?.size);
}

/** Only what is said of the file's pages counts: a value that its column would not take today harms nothing. */
function assertWhole(db: DatabaseSync, file: string): void {
  const faults = db.prepare('PRAGMA quick_check').all();
  const damage = faults.find(({ quick_check }) => String(quick_check).startsWith('*** in database'));
  if (damage) throw new UnsupportedSavedDataError(dataFolderDamaged({ file }), damage.quick_check);
}

/** The newest step that the folder's record received, or nothing when there is no record this build can read. */
export function savedVersion(folder: string): number | undefined {
  try {
    return glance(folder, assertKnownLedger);
  } catch {
    return undefined;
  }
}

function glance<T>(folder: string, read: (db: DatabaseSync) => T): T {
  const borrowed = borrowDatabase(folder);
  let db: DatabaseSync | undefined;
  try {
    db = new DatabaseSync(join(borrowed.folder, DATABASE_FILE), { readOnly: !borrowed.ownBytes });
    return read(db);
  } finally {
    db?.close();
    rmSync(borrowed.folder, { recursive: true, force: true });
  }
}

/**
 * The newest step in the ledger, 0 for an empty database. Throws when this build doesn't know that step, or
 * when tables lie there without a ledger.
 */
export function assertKnownLedger(db: Pick<DatabaseSync, 'prepare'>, file = DATABASE_FILE): number {
  const tables = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all();
  if (tables.length === 0) return 0;
  const newest = tables.some((table) => table.name === 'schema_migrations')
    ? db.prepare('SELECT max(version) AS version FROM schema_migrations').get()?.version
    : undefined;
  if (typeof newest !== 'number') throw new UnsupportedSavedDataError(dataFolderForeign({ file }));
  if (newest > DATABASE_VERSION) throw new UnsupportedSavedDataError(dataFolderNewer());
  return newest;
}

interface Borrowed {
  readonly folder: string;
  /** The files are copies, which may be written. */
  readonly ownBytes: boolean;
}

/**
 * The database and its log under a second name in a folder of their own. SQLite makes its index of the log
 * beside the file it is given, so the log can be read and the data folder stays as it is. Links share the
 * bytes and need the same disk; a rollback journal has to be played back, which only copies allow.
 */
function borrowDatabase(folder: string): Borrowed {
  // A person may keep the file elsewhere, with a link in its place: what belongs to it lies beside the file itself.
  const file = realpathSync(join(folder, DATABASE_FILE));
  const parts = ['', '-wal', '-journal'].filter((part) => existsSync(`${file}${part}`));
  if (!parts.includes('-journal')) {
    for (const parent of [tmpdir(), dirname(dirname(file))]) {
      const linked = inNewFolder(parent, (own) => {
        for (const part of parts) linkSync(`${file}${part}`, join(own, `${DATABASE_FILE}${part}`));
      });
      if (linked) return { folder: linked, ownBytes: false };
    }
  }
  const own = mkdtempSync(join(tmpdir(), 'ambrovex-check-'));
  try {
    for (const part of parts) {
      copyFileSync(`${file}${part}`, join(own, `${DATABASE_FILE}${part}`), constants.COPYFILE_FICLONE);
    }
  } catch (error) {
    rmSync(own, { recursive: true, force: true });
    throw error;
  }
  return { folder: own, ownBytes: true };
}

/** The new folder, or nothing when it can't be made or filled. */
function inNewFolder(parent: string, fill: (folder: string) => void): string | undefined {
  let own: string | undefined;
  try {
    own = mkdtempSync(join(parent, 'ambrovex-check-'));
    fill(own);
    return own;
  } catch {
    if (own) rmSync(own, { recursive: true, force: true });
    return undefined;
  }
}
