import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** Files by their paths in a folder. */
export type BuiltFiles = ReadonlyMap<string, Uint8Array>;

/**
 * Puts the files into a folder that is there whole or not at all. One that already holds them stays; one that doesn't,
 * since the power went while it was written, is made anew.
 */
export async function keepBuild(folder: string, files: BuiltFiles): Promise<void> {
  if (await holds(folder, files)) return;
  const draft = join(dirname(folder), `.${basename(folder)}-${randomUUID()}`);
  try {
    for (const [path, contents] of files) {
      await mkdir(dirname(join(draft, path)), { recursive: true });
      await writeFile(join(draft, path), contents);
    }
    try {
      await rename(draft, folder);
    } catch {
      // Another build of the same sources may have been first.
      if (await holds(folder, files)) return;
      await rm(folder, { recursive: true, force: true });
      await rename(draft, folder);
    }
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
}

async function holds(folder: string, files: BuiltFiles): Promise<boolean> {
  try {
    for (const [path, contents] of files) {
      if (!(await readFile(join(folder, path))).equals(contents)) return false;
    }
    return true;
  } catch {
    return false;
  }
}
