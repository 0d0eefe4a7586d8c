import { randomBytes } from 'node:crypto';
import { readFile, rm, stat } from 'node:fs/promises';
import { isAbsolute, join, win32 } from 'node:path';
import type { CardFile } from '../../shared/cardMarkup/servedFiles.ts';
import { keepContentFile } from '../common/keepContentFile.ts';
import { pathWithin } from '../common/pathWithin.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import type { MediaProbe } from '../media/mediaProbe.ts';

/** A picture or recording is held in memory whole while it is checked. */
const SHOWN_FILE_MAX_BYTES = 100_000_000;

/** Where the files that a card's body names are read, and where their copies are kept. */
export interface CardFilesPlace {
  readonly taskId: string;
  /** The working copy, in which the body names them; throws in words where it can't be read. */
  readonly workingCopy: () => string;
  readonly picturesDir: string;
  /** Plays a recording; absent where nothing can. */
  readonly probe?: MediaProbe | undefined;
}

/** A file that a body names, as it was read, and what its copy is called. */
export interface NamedFile<Facts> {
  readonly bytes: Uint8Array;
  readonly facts: Facts;
  readonly copy: string;
  /** The copy is there already, from an earlier version of the card. */
  readonly isKept: boolean;
}

/** A file of the working copy, or a copy that an earlier version of one of the task's cards names. */
export async function fileAt(
  source: string,
  kept: CardFile | '' | undefined,
  { taskId, workingCopy, picturesDir }: CardFilesPlace,
  mostBytes = SHOWN_FILE_MAX_BYTES,
): Promise<{ readonly bytes: Uint8Array; readonly copy?: string }> {
  if (kept && kept.taskId === taskId) {
    const bytes = await unlessMissing(readFile(join(picturesDir, kept.fileName)));
    return bytes ? { bytes, copy: kept.fileName } : refuse(`file not found: ${source}`);
  }
  if (source.trim() === '')
    refuse('a part of the body names no file: give its path within your working copy');
  if (isAbsolute(source) || win32.isAbsolute(source) || /^[a-z][a-z\d+.-]*:/i.test(source)) {
    refuse(`${source} must be relative: a path within your working copy`);
  }
  const copy = workingCopy();
  const found = await unlessMissing(pathWithin(copy, source).then((path) => ({ path })));
  if (found === undefined) return refuse(`file not found: ${source}`);
  const { path } = found;
  if (path === undefined)
    return refuse(`${source} must stay inside your working copy, also where a link leads`);
  const facts = await stat(path);
  if (!facts.isFile()) return refuse(`file not found: ${source}`);
  if (facts.size > mostBytes)
    return refuse(`${source} is larger than ${mostBytes.toLocaleString('en')} bytes`);
  return { bytes: await readFile(path) };
}

/** Keeps a copy of each file, or of none. */
export async function keepCopies(files: readonly NamedFile<unknown>[], folder: string): Promise<void> {
  try {
    for (const { copy, bytes } of files) await keepContentFile(join(folder, copy), bytes);
  } catch (error) {
    await Promise.all(files.map(({ copy }) => rm(join(folder, copy), { force: true })));
    throw error;
  }
}

/** A copy gets a name that no other has, by which frames also know the task and the kind of file. */
export function namedCopy(
  kept: string | undefined,
  taskId: string,
  kind: string,
): Pick<NamedFile<unknown>, 'copy' | 'isKept'> {
  if (kept !== undefined) return { copy: kept, isKept: true };
  return { copy: `${taskId}-${randomBytes(16).toString('hex')}.${kind}`, isKept: false };
}

/** Words for the card's author. */
export function refuse(words: string): never {
  throw new Error(words);
}
