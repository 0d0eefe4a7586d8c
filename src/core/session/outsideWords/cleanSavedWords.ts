import { constants, isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import {
  createReadStream,
  readFileSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  utimesSync,
} from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { DueWords } from '../../../shared/link/outsideWords.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { type OutsideDataFile, outsideDataFiles, unlessOutOfReach } from './outsideDataFiles.ts';
import { MARK_BEGIN, noReads, scrubJsonLines, scrubSaved, type scrubText } from './scrub.ts';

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
    const left = cleanedBytes(readFileSync(path), due, scrubSaved);
    if (left === undefined) continue;
    const as = statSync(path);
    writeOwnerOnlyFile(path, left);
    keepAge(path, as);
  }
  return isChanged;
}

/** A conversation can have gigabytes, so it is gone through in pieces, and others have the thread in between. */
async function cleanRecordFile(
  file: OutsideDataFile,
  due: DueWords,
  files: readonly string[],
): Promise<boolean> {
  const { path } = file;
  if (!(await unlessMissing(holdsDue(cleanedPieces(path, due, files))))) return false;
  const beside = `${path}.${randomUUID()}.tmp`;
  try {
    const left = await open(beside, 'wx', 0o600);
    try {
      for await (const piece of cleanedPieces(path, due, files))
        await left.writeFile(piece.left ?? piece.saved);
      await left.sync();
    } finally {
      await left.close();
    }
    // Nothing comes between the look and the rename.
    mustBeAsFound(file);
    renameSync(beside, path);
  } catch (error) {
    rmSync(beside, { force: true });
    throw error;
  }
  keepAge(path, file);
  return true;
}

interface CleanedPiece {
  readonly saved: Buffer;
  /** Nothing where all of it stays. */
  readonly left: Buffer | undefined;
}

async function holdsDue(pieces: AsyncIterable<CleanedPiece>): Promise<boolean> {
  for await (const { left } of pieces) if (left) return true;
  return false;
}

async function* cleanedPieces(
  path: string,
  due: DueWords,
  files: readonly string[],
): AsyncGenerator<CleanedPiece> {
  const reads = noReads(files);
  const scrub: typeof scrubText = (...given) => scrubJsonLines(...given, reads);
  for await (const saved of wholeLines(path)) yield { saved, left: cleanedBytes(saved, due, scrub) };
}

/** Many lines at once. One that is torn within a character comes by itself, so that it keeps its bytes and no other loses any. */
async function* wholeLines(path: string): AsyncGenerator<Buffer> {
  let begun: Buffer[] = [];
  for await (const read of createReadStream(path, { highWaterMark: BYTES_AT_ONCE })) {
    const end = read.lastIndexOf('\n') + 1;
    if (end === 0) {
      begun.push(read);
      continue;
    }
    const lines = Buffer.concat([...begun, read.subarray(0, end)]);
    begun = [read.subarray(end)];
    if (isUtf8(lines)) yield lines;
    else yield* singleLines(lines);
  }
  yield Buffer.concat(begun);
}

function* singleLines(lines: Buffer): Generator<Buffer> {
  for (let from = 0, to = 0; from < lines.length; from = to) {
    to = lines.indexOf('\n', from) + 1 || lines.length;
    yield lines.subarray(from, to);
  }
}

/** The names of the texts in a folder that hold what is due, as far as the app gave them. */
export async function textsToClean(folder: string, due: DueWords): Promise<readonly string[]> {
  return ownNames(await holdingDue(await filesIn([folder], due), due));
}

/** The same of a text's bytes. What is no UTF-8 keeps each byte all the same, since marks have plain characters alone. */
function cleanedBytes(saved: Buffer, due: DueWords, scrub: typeof scrubText): Buffer | undefined {
  const encoding = isUtf8(saved) ? 'utf8' : 'latin1';
  const left = cleaned(saved.toString(encoding), due, scrub);
  if (left === undefined) return undefined;
  // Any other character came out of an escape, within JSON.
  return Buffer.from(encoding === 'utf8' ? left : left.replace(/[^\0-\xff]/g, escapedInJson), encoding);
}

function escapedInJson(unit: string): string {
  return `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`;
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
    if (isRecord(file) || !(await unlessOutOfReach(holdsMark(file)))) continue;
    if (file.size > constants.MAX_STRING_LENGTH) {
      console.error(`[outside words] ${file.path} is too long to be cleaned.`);
      continue;
    }
    const saved = (await unlessMissing(readFile(file.path))) ?? Buffer.alloc(0);
    if (cleanedBytes(saved, due, scrubSaved)) holding.push(file);
  }
  return holding;
}

function isRecord({ path }: OutsideDataFile): boolean {
  return path.endsWith('.jsonl');
}

function ownNames(files: readonly OutsideDataFile[]): readonly string[] {
  return files.flatMap(({ path }) => (OWN_NAME.test(path) ? basename(path) : []));
}

/** Most texts have no mark, and none of those is ever held whole, however long it is. */
async function holdsMark({ path }: OutsideDataFile): Promise<boolean> {
  let end = Buffer.alloc(0);
  for await (const read of createReadStream(path, { highWaterMark: BYTES_AT_ONCE })) {
    const text = Buffer.concat([end, read]);
    if (text.includes(MARK_BEGIN)) return true;
    end = text.subarray(-MARK_BEGIN.length);
  }
  return false;
}

function mustBeAsFound({ path, mtimeMs, size }: OutsideDataFile): void {
  const now = statSync(path, { throwIfNoEntry: false });
  if (now?.size !== size || now.mtimeMs !== mtimeMs) throw new StillWrittenError(`${path} is written to.`);
}

/** By its age a later look tells what a file can hold. */
function keepAge(path: string, { atimeMs, mtimeMs }: Pick<Stats, 'atimeMs' | 'mtimeMs'>): void {
  utimesSync(path, atimeMs / 1_000, mtimeMs / 1_000);
}
