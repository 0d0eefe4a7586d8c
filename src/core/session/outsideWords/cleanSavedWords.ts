import { lstatSync, readFileSync, rmSync, type Stats, statSync, utimesSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { DueWords } from '../../../shared/link/outsideWords.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { type OutsideDataFile, outsideDataFiles } from './outsideDataFiles.ts';
import { scrubJsonLines, scrubText } from './scrub.ts';

/** What a kill left of a file that was being written whole. */
const HALF_WRITTEN = /^\..+\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
/** The names that the app and the client give to long outputs, so that a call which names one can only mean that file. */
const OWN_NAME = /[0-9a-f]{8}-[0-9a-f]{4}-|[/\\]tool-results[/\\]/;

/** A file was written while it was cleaned: somebody is at work there. */
export class StillWrittenError extends Error {
  override readonly name = 'StillWrittenError';
}

/**
 * Takes what is due out of everything that is saved in the places, and answers whether anything was. Nobody may write there
 * meanwhile. Wherever this is cut off, each file stands there whole, as it was or cleaned.
 */
export async function cleanSavedWords(places: readonly string[], due: DueWords): Promise<boolean> {
  const files = await filesIn(places, due);
  // Parts of a long answer are read from its file, without a mark. So its file is cleaned last, and tells of them until then.
  const texts = await holdingDue(files, due);
  const names = [...due.files, ...ownNames(texts)];
  let isChanged = texts.length > 0;
  for (const file of files.filter(isRecord)) {
    const left = cleaned(await textOf(file), due, (...given) => scrubJsonLines(...given, names));
    if (left === undefined) continue;
    replace(file, left);
    isChanged = true;
  }
  // The output of a job can grow at any time, so nothing comes between the look and the write.
  for (const { path } of texts) {
    const left = cleaned(readFileSync(path, 'utf8'), due, scrubText);
    if (left !== undefined) write(path, left, statSync(path));
  }
  return isChanged;
}

/** The names of the texts in a folder that hold what is due, as far as the app gave them. */
export async function textsToClean(folder: string, due: DueWords): Promise<readonly string[]> {
  return ownNames(await holdingDue(await filesIn([folder], due), due));
}

/** What is left of a text; nothing where all of it stays. */
export function cleaned(
  text: string,
  { rules }: Pick<DueWords, 'rules'>,
  scrub: typeof scrubText,
): string | undefined {
  let [left, isChanged] = [text, false];
  for (const { rule, at } of rules) {
    const { text: after, replaced } = scrub(left, rule, at);
    if (replaced > 0) [left, isChanged] = [after, true];
  }
  return isChanged ? left : undefined;
}

async function filesIn(places: readonly string[], { since }: DueWords): Promise<readonly OutsideDataFile[]> {
  const found = (await Promise.all(places.map(outsideDataFiles))).flat();
  return found.filter(({ path, mtimeMs }) => {
    const isHalf = HALF_WRITTEN.test(basename(path));
    if (isHalf) rmSync(path, { force: true });
    return !isHalf && mtimeMs >= since;
  });
}

async function holdingDue(
  files: readonly OutsideDataFile[],
  due: DueWords,
): Promise<readonly OutsideDataFile[]> {
  const holding: OutsideDataFile[] = [];
  for (const file of files) {
    if (!isRecord(file) && cleaned(await textOf(file), due, scrubText) !== undefined) holding.push(file);
  }
  return holding;
}

function isRecord({ path }: OutsideDataFile): boolean {
  return path.endsWith('.jsonl');
}

function ownNames(files: readonly OutsideDataFile[]): readonly string[] {
  return files.flatMap(({ path }) => (OWN_NAME.test(path) ? basename(path) : []));
}

async function textOf({ path }: OutsideDataFile): Promise<string> {
  return (await unlessMissing(readFile(path, 'utf8'))) ?? '';
}

/** Puts the text in the file's place, as old as that was: by its age a later look tells what it can hold. */
function replace({ path, atimeMs, mtimeMs, size }: OutsideDataFile, text: string): void {
  const now = lstatSync(path, { throwIfNoEntry: false });
  if (now === undefined) return;
  if (now.size !== size || now.mtimeMs !== mtimeMs) throw new StillWrittenError(`${path} is written to.`);
  write(path, text, { atimeMs, mtimeMs });
}

function write(path: string, text: string, { atimeMs, mtimeMs }: Pick<Stats, 'atimeMs' | 'mtimeMs'>): void {
  writeOwnerOnlyFile(path, text);
  utimesSync(path, atimeMs / 1_000, mtimeMs / 1_000);
}
