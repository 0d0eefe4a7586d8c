import { join } from 'node:path';
import { lstat, readdir } from '../common/plainFs.ts';

export interface FolderSize {
  /** Files and folders. */
  readonly entries: number;
  readonly bytes: number;
}

/** How much a folder holds, without what is left out at its top. */
export async function sizeOf(folder: string, without: (name: string) => boolean): Promise<FolderSize> {
  let [entries, bytes] = [0, 0];
  const add = async (path: string, isTop: boolean) => {
    for (const entry of await readdir(path, { withFileTypes: true })) {
      if (isTop && without(entry.name)) continue;
      entries += 1;
      const own = join(path, entry.name);
      if (entry.isDirectory()) await add(own, false);
      else if (entry.isFile()) bytes += (await lstat(own)).size;
    }
  };
  await add(folder, true);
  return { entries, bytes };
}
