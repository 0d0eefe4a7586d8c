import { constants } from 'node:fs';
import { cp, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { clientName, LONGEST_WHOLE_NAME } from '../claude/record/transcripts.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import type { Moved } from './gitLinks.ts';

/** How deep in a data folder its sessions work, also where it holds what the computer does for another home. */
const WORK_DEPTH = 3;

/**
 * The Claude client finds a conversation by the folder in which it was held. Those that were held in the older folder are
 * copied to the names that go with the new one; the client's own files stay as they are.
 */
export async function copyClaudeConversations(configDir: string, { from, to }: Moved): Promise<void> {
  const projects = join(configDir, 'projects');
  const names = new Set((await unlessMissing(readdir(projects))) ?? []);
  if (names.size === 0) return;
  for (const way of await foldersIn(to, WORK_DEPTH)) {
    const own = clientName(join(to, way));
    const name = from.map((older) => clientName(join(older, way))).find((older) => names.has(older));
    // The client ends a longer name with a digest that only it knows.
    if (name === undefined || names.has(own) || own.length > LONGEST_WHOLE_NAME) continue;
    const partial = join(projects, `${own}.moving`);
    await rm(partial, { recursive: true, force: true });
    await cp(join(projects, name), partial, {
      recursive: true,
      preserveTimestamps: true,
      mode: constants.COPYFILE_FICLONE,
    });
    await rename(partial, join(projects, own));
  }
}

async function foldersIn(root: string, depth: number, way = ''): Promise<readonly string[]> {
  if (depth === 0) return [];
  const entries = await readdir(join(root, way), { withFileTypes: true });
  const own = entries.flatMap((entry) => (entry.isDirectory() ? join(way, entry.name) : []));
  const within = await Promise.all(own.map((folder) => foldersIn(root, depth - 1, folder)));
  return [...own, ...within.flat()];
}
