import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { cutText } from '../../shared/common/cutText.ts';
import { pictureTypeOf } from '../../shared/common/pictureType.ts';
import { pathWithin } from '../common/pathWithin.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

/** One piece of proof. */
export interface ValidationEvidence {
  /** The file that the crewmate selected, in its evidence folder. */
  readonly path: string;
  /** What is shown of it: the words of a transcript, or the name of a picture or recording. */
  readonly text?: string | undefined;
  /** The kept copy, from the task's kept folder on. */
  readonly file?: string | undefined;
}

/** What else a run says is nothing to this custody. */
export interface ValidationRun {
  readonly [field: string]: unknown;
  readonly evidence?: readonly ValidationEvidence[];
}

export interface CustodyRoot {
  /** The task's kept folder. */
  readonly dir: string;
  readonly taskId: string;
  /** The crewmate's evidence folder, which it can still change. */
  readonly evidenceDir: string;
}

const MOST_BYTES = 100_000_000;
/** How much of a transcript is shown; the kept copy has all of it. */
const SHOWN_CHARACTERS = 20_000;
const MISSING = 'Kept validation proof is missing; record and review fresh evidence.';

/**
 * The run with its proof copied to where the crewmate can't change it any more, and shown only by what the copies say.
 * Rejects with words for the crewmate when a piece can't be kept, and then the run may not be recorded.
 */
export async function keepValidationEvidence(
  run: ValidationRun,
  root: CustodyRoot | undefined,
): Promise<ValidationRun> {
  const { evidence = [] } = run;
  if (evidence.length === 0) return run;
  if (root === undefined)
    throw new Error('This task has no evidence folder yet, so there is no proof to keep.');
  const kept: ValidationEvidence[] = [];
  for (const item of evidence) kept.push(await keep(item, root));
  return { ...run, evidence: kept };
}

/** Rejects unless every kept piece is there, inside the task's folder, and says what is shown of it. */
export async function verifyKeptValidationEvidence(
  evidence: readonly ValidationEvidence[],
  dir: string,
  taskId: string,
): Promise<void> {
  for (const { path, text, file } of evidence) {
    const bytes = await readFile(await keptPath(dir, taskId, file));
    if (text === shownOf(path, bytes)) continue;
    throw new Error(`What is shown of ${path} is not what its kept transcript says.`);
  }
}

/** Copies one task's kept proof for the task that carries its accepted validation on. */
export async function carryKeptValidationEvidence(
  evidence: readonly ValidationEvidence[],
  from: Pick<CustodyRoot, 'dir' | 'taskId'>,
  toDir: string,
): Promise<void> {
  await verifyKeptValidationEvidence(evidence, from.dir, from.taskId);
  for (const { file = '' } of evidence) {
    await writeWhole(join(toDir, file), await readFile(await keptPath(from.dir, from.taskId, file)));
  }
}

/** Where a kept piece of proof really lies. Rejects with the way out when it is gone. */
export async function keptPath(dir: string, taskId: string, file: string | undefined): Promise<string> {
  if (file === undefined) throw new Error(MISSING);
  const found = await unlessMissing(pathWithin(dir, file).then((path) => ({ path })));
  if (found === undefined) throw new Error(MISSING);
  if (found.path === undefined)
    throw new Error(`Kept proof lies outside the task's folder: ${file} of ${taskId}.`);
  return found.path;
}

async function keep(
  item: ValidationEvidence,
  { dir, evidenceDir }: CustodyRoot,
): Promise<ValidationEvidence> {
  const { path } = item;
  const found = await unlessMissing(pathWithin(evidenceDir, path).then((inside) => ({ inside })));
  if (found === undefined) throw new Error(`There is no ${path} in your evidence folder, ${evidenceDir}.`);
  const { inside } = found;
  if (inside === undefined) {
    throw new Error(
      `${path} is not in your evidence folder, ${evidenceDir}. Copy the proof there, and select that.`,
    );
  }
  const facts = await stat(inside);
  if (!facts.isFile()) throw new Error(`${path} is no file. Select each piece of proof by itself.`);
  if (facts.size > MOST_BYTES) {
    throw new Error(`${path} is larger than ${MOST_BYTES / 1_000_000} MB. Select the part that proves it.`);
  }
  const bytes = await readFile(inside);
  const text = shownOf(path, bytes);
  if (text === undefined) {
    throw new Error(
      `${path} is no transcript, recording or picture. Select what shows the proof, not a whole database.`,
    );
  }
  const file = `${createHash('sha256').update(bytes).digest('hex')}${extname(inside).toLowerCase()}`;
  await writeWhole(join(dir, file), bytes);
  return { ...item, text, file };
}

/** What stands for a piece of proof; nothing for what is no proof to look at, such as a database. */
function shownOf(path: string, bytes: Uint8Array): string | undefined {
  if (pictureTypeOf(bytes) || isRecording(bytes)) return basename(path);
  if (bytes.includes(0)) return undefined;
  try {
    return cutText(
      new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes),
      SHOWN_CHARACTERS,
    );
  } catch {
    return undefined;
  }
}

/** MP4 and its kin, WebM, and Ogg. */
function isRecording(bytes: Uint8Array): boolean {
  const start = String.fromCharCode(...bytes.subarray(0, 8));
  return start.endsWith('ftyp') || start.startsWith('\x1aE\xdf\xa3') || start.startsWith('OggS');
}

async function writeWhole(path: string, bytes: Uint8Array): Promise<void> {
  const beside = `${path}.${randomUUID()}.tmp`;
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  try {
    await writeFile(beside, bytes, { flag: 'wx', mode: 0o600, flush: true });
    await rename(beside, path);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}
