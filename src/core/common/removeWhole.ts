import { join } from 'node:path';
import { chmod, lstat, readdir, rm } from './plainFs.ts';

const OWNER_MAY_ALL = 0o700;

/** Deletes a file or folder whole; false when something of it could not be deleted. */
export async function removeAll(path: string): Promise<boolean> {
  if (await removed(path)) return true;
  await openFolders(path);
  return removed(path);
}

async function removed(path: string): Promise<boolean> {
  try {
    await rm(path, { recursive: true, force: true });
    return true;
  } catch {
    return false;
  }
}

/**
 * A folder that a build left read-only keeps its entries; a read-only file does not stop its own removal. Entries
 * may vanish meanwhile, since a removal that failed still ends what it had begun elsewhere.
 */
async function openFolders(path: string): Promise<void> {
  try {
    const entry = await lstat(path);
    if (!entry.isDirectory()) return;
    await chmod(path, (entry.mode & 0o7777) | OWNER_MAY_ALL);
    for (const name of await readdir(path)) await openFolders(join(path, name));
  } catch {
    // What stays closed makes the removal that follows fail.
  }
}
