import { readFileSync, rmSync, type Stats, statSync, utimesSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { DueWords } from '../../../shared/link/outsideWords.ts';
import { keepContentFile } from '../../common/keepContentFile.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { type OutsideDataFile, outsideDataFiles } from './outsideDataFiles.ts';
import { scrubJsonLines, scrubText } from './scrub.ts';

/** What a kill left of a file that was being written whole: nobody writes such a one while this runs. */
const HALF_WRITTEN = /^(?:\..+|.+\.jsonl)\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
/** The same of any other, which may be on its way. */
const CUT_OFF = /\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
const LONGEST_WRITE_MS = 10 * 60_000;
const BYTES_AT_ONCE = 1_000_000;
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
    if (await cleanRecordFile(file, due, names)) isChanged = true;
  }
  // The output of a job can grow at any time, so nothing comes between the look and the write.
  for (const { path } of texts) {
    const left = cleaned(readFileSync(path, 'utf8'), due, scrubText);
    if (left === undefined) continue;
    const as = statSync(path);
    writeOwnerOnlyFile(path, left);
    keepAge(path, as);
  }
  return isChanged;
}

/** A conversation can have a hundred megabytes, so it is gone through in pieces, and others have the thread in between. */
async function cleanRecordFile(
  file: OutsideDataFile,
  due: DueWords,
  files: readonly string[],
): Promise<boolean> {
  const reads = { files, calls: new Set<string>() };
  const saved = (await unlessMissing(readFile(file.path))) ?? Buffer.alloc(0);
  const pieces: Buffer[] = [];
  let isChanged = false;
  for (const piece of wholeLines(saved)) {
    await nextTurn();
    const left = cleaned(piece.toString(), due, (...given) => scrubJsonLines(...given, reads));
    pieces.push(left === undefined ? piece : Buffer.from(left));
    if (left !== undefined) isChanged = true;
  }
  if (!isChanged) return false;
  await keepContentFile(file.path, Buffer.concat(pieces), () => mustBeAsFound(file));
  keepAge(file.path, file);
  return true;
}

function* wholeLines(saved: Buffer): Generator<Buffer> {
  for (let from = 0, to = 0; from < saved.length; from = to) {
    to = saved.indexOf('\n', from + BYTES_AT_ONCE) + 1 || saved.length;
    yield saved.subarray(from, to);
  }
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
    const isHalf =
      HALF_WRITTEN.test(basename(path)) || (CUT_OFF.test(path) && mtimeMs < Date.now() - LONGEST_WRITE_MS);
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

function mustBeAsFound({ path, mtimeMs, size }: OutsideDataFile): void {
  const now = statSync(path, { throwIfNoEntry: false });
  if (now?.size !== size || now.mtimeMs !== mtimeMs) throw new StillWrittenError(`${path} is written to.`);
}

/** By its age a later look tells what a file can hold. */
function keepAge(path: string, { atimeMs, mtimeMs }: Pick<Stats, 'atimeMs' | 'mtimeMs'>): void {
  utimesSync(path, atimeMs / 1_000, mtimeMs / 1_000);
}
