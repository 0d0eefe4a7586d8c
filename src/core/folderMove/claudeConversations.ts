import { constants } from 'node:fs';
import { cp, open, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { clientName, LONGEST_WHOLE_NAME } from '../claude/record/transcripts.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { type Moved, movedPlace } from './gitLinks.ts';

const HEAD_BYTES = 256 * 1024;
const spokenIn = z.object({ cwd: z.string() });

/**
 * The Claude client finds a conversation by the folder in which it was held. Those that were held in the older folder are
 * copied to the names that go with the new one; the client's own files stay as they are.
 */
export async function copyClaudeConversations(configDir: string, moved: Moved): Promise<void> {
  const projects = join(configDir, 'projects');
  const names = (await unlessMissing(readdir(projects))) ?? [];
  const beginnings = moved.from.map((from) => `${clientName(from)}-`);
  for (const name of names) {
    if (!beginnings.some((beginning) => name.startsWith(beginning))) continue;
    const cwd = await workingFolder(join(projects, name));
    // Another folder's name can begin in the same way.
    const place = cwd === undefined ? undefined : movedPlace(cwd, moved);
    if (place === undefined) continue;
    const own = clientName(place);
    // The client ends a longer name with a digest that only it knows.
    if (own.length > LONGEST_WHOLE_NAME || names.includes(own)) continue;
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

/** Where the conversations of one folder were held, as the first of them that says so tells. */
async function workingFolder(folder: string): Promise<string | undefined> {
  for (const name of (await unlessMissing(readdir(folder))) ?? []) {
    if (!name.endsWith('.jsonl')) continue;
    const file = await open(join(folder, name));
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
      for (const line of buffer.toString('utf8', 0, bytesRead).split('\n')) {
        const cwd = cwdOf(line);
        if (cwd !== undefined) return cwd;
      }
    } finally {
      await file.close();
    }
  }
  return undefined;
}

function cwdOf(line: string): string | undefined {
  try {
    return spokenIn.safeParse(JSON.parse(line)).data?.cwd;
  } catch {
    return undefined;
  }
}
