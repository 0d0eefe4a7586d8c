import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';

/** A file of its own, so that whoever reads the saved record is never held up. */
const LOCK_FILE = 'open.lock';

/**
 * Holds a data folder for this process, and answers what lets it go; nothing while another process holds it. The
 * system gives the lock back when its holder dies in whatever way, so none is ever left behind.
 */
export function holdDataFolder(folder: string): (() => void) | undefined {
  const lock = new DatabaseSync(join(folder, LOCK_FILE), { timeout: 0 });
  try {
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
    return () => lock.close();
  } catch (error) {
    lock.close();
    if (error instanceof Error && /locked/.test(error.message)) return undefined;
    throw error;
  }
}
