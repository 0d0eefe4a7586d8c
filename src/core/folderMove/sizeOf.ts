/*
 * Walks a folder depth first with synchronous calls, adding up entries and file bytes in counters
 * that the whole recursion shares, and lets other work in whenever a turn's time is up.
 */
import { join } from 'node:path';
import { lstatSync, readdirSync } from '../common/plainFs.ts';
import { ShortTurns } from './shortTurns.ts';

export interface FolderSize {
  /** Files and folders. */
  readonly entries: number;
  readonly bytes: number;
}

/** How much a folder holds, without what is left out at its top. */
export async function sizeOf(folder: string, without: (name: string) => boolean): Promise<FolderSize> {
  const turns = new ShortTurns();
  let [entries, bytes] = [0, 0];
  const add = async (path: string, isTop: boolean): Promise<void> => {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      if (isTop && without(entry.name)) continue;
      entries += 1;
      const own = join(path, entry.name);
      // A symbolic link counts as an entry, yet is neither followed nor adds bytes.
      if (entry.isDirectory()) await add(own, false);
      else if (entry.isFile()) bytes += lstatSync(own).size;
      if (turns.isOver) await turns.next();
    }
  };
  await add(folder, true);
  return { entries, bytes };
}
