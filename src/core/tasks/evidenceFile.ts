import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { link, mkdir, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { pathSegment } from '../common/pathSegment.ts';

/**
 * Writes a file into a task's evidence folder, whole or not at all, and answers its path. A file that is there is
 * never replaced: the next one of its name gets a number.
 */
export async function writeEvidenceFile(
  folder: string,
  name: string,
  bytes: AsyncIterable<Uint8Array>,
): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const unfinished = join(folder, `.${randomUUID()}.part`);
  try {
    await pipeline(bytes, createWriteStream(unfinished, { flags: 'wx', mode: 0o600 }));
    for (let number = 1; ; number += 1) {
      const path = join(folder, fileName(name, number));
      try {
        await link(unfinished, path);
        return path;
      } catch (error) {
        if (!isTaken(error)) throw error;
      }
    }
  } finally {
    await rm(unfinished, { force: true });
  }
}

/** The name as one safe segment that keeps its ending, by which other programs know the file's kind. */
function fileName(name: string, number: number): string {
  const ending = /^\.[a-z0-9]{1,8}$/i.test(extname(name)) ? extname(name) : '';
  const stem = pathSegment(name.slice(0, name.length - ending.length));
  return `${stem}${number === 1 ? '' : `-${number}`}${ending.toLowerCase()}`;
}

function isTaken(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'EEXIST';
}
