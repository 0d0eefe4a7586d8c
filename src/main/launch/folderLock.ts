import { lstatSync, rmSync, symlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { DataName } from '../../core/common/dataFolder.ts';
import { HOLDER_LINK, linkedProcess } from '../../core/common/holderLink.ts';
import { makeOwnerOnlyFile } from '../../core/common/ownerOnlyFile.ts';

/** A file of its own, so that whoever reads the saved record is never held up. */
const LOCK_FILE = 'open.lock' satisfies DataName;
/** For as long as others may look into the lock. */
const LOOK_WAIT_MS = 200;

/** Who holds a data folder. Windows never tells the process, nor does a link that is gone. */
export interface LockHolder {
  readonly pid?: number;
}

/**
 * Holds a data folder for this process, and answers what lets it go; nothing while another process holds it. The
 * system gives the lock back when its holder dies in whatever way, so none is ever left behind.
 */
export function holdDataFolder(folder: string): (() => void) | undefined {
  const path = join(folder, LOCK_FILE);
  // Another account that could read the file could also hold it.
  makeOwnerOnlyFile(path);
  const lock = new DatabaseSync(path, { timeout: LOOK_WAIT_MS });
  try {
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
    // Another program can hold the folder by the link alone.
    if (process.platform !== 'win32' && linkedProcess(folder, false) !== undefined) {
      lock.close();
      return undefined;
    }
  } catch (error) {
    lock.close();
    if (isBusy(error)) return undefined;
    throw error;
  }
  if (process.platform === 'win32') return () => lock.close();
  const link = join(folder, HOLDER_LINK);
  rmSync(link, { force: true });
  symlinkSync(`${hostname()}-${process.pid}`, link);
  return () => {
    rmSync(link, { force: true });
    lock.close();
  };
}

/** Who holds the folder now, or null. A link that a crashed program left holds nothing. */
export function lockHolder(folder: string, platform: NodeJS.Platform = process.platform): LockHolder | null {
  const locked = isLocked(folder);
  const pid = platform === 'win32' ? undefined : linkedProcess(folder, locked);
  if (pid !== undefined) return { pid };
  return locked ? {} : null;
}

function isLocked(folder: string): boolean {
  const path = join(folder, LOCK_FILE);
  if (!lstatSync(path, { throwIfNoEntry: false })) return false;
  const lock = new DatabaseSync(path, { timeout: 0, readOnly: true });
  try {
    lock.prepare('SELECT count(*) FROM sqlite_schema').get();
    return false;
  } catch (error) {
    return isBusy(error);
  } finally {
    lock.close();
  }
}

function isBusy(error: unknown): boolean {
  return error instanceof Error && /locked/.test(error.message);
}
