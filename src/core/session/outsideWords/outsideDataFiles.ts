import type { Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../common/errorCode.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';

/** The endings of the files that conversations, answers and outputs are saved in, and of those that agents write them to. */
const TEXT_FILES = ['.jsonl', '.json', '.txt', '.log', '.output', '.md', '.html', '.csv', '.tmp'] as const;

export interface OutsideDataFile extends Pick<Stats, 'atimeMs' | 'mtimeMs' | 'size'> {
  readonly path: string;
}

/** The files that may hold words from outside: the one of that path, or all in that folder and below. No link is followed. */
export async function outsideDataFiles(path: string): Promise<readonly OutsideDataFile[]> {
  const entry = await lstat(path).catch(() => undefined);
  if (entry?.isDirectory()) {
    const names = (await unlessOutOfReach(readdir(path))) ?? [];
    return (await Promise.all(names.map((name) => outsideDataFiles(join(path, name))))).flat();
  }
  if (!entry?.isFile() || !TEXT_FILES.some((ending) => path.endsWith(ending))) return [];
  const { atimeMs, mtimeMs, size } = entry;
  return [{ path, atimeMs, mtimeMs, size }];
}

/** Nothing also where this account may not look: a container leaves such files, and they must not hold up the others. */
export async function unlessOutOfReach<Result>(work: Promise<Result>): Promise<Result | undefined> {
  try {
    return await unlessMissing(work);
  } catch (error) {
    if (['EACCES', 'EPERM'].includes(String(errorCode(error)))) return undefined;
    throw error;
  }
}
