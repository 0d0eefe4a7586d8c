import { randomUUID } from 'node:crypto';
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  type WriteFileOptions,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';

/**
 * Writes a file that only this account can read, in a folder of the same kind that is made when missing. A
 * reader finds the old content or the new, whole, also after the power went in between.
 */
export function writeOwnerOnlyFile(
  path: string,
  content: string | Uint8Array,
  /** What the file is called until it is whole. */
  besideName = `.${basename(path)}.${randomUUID()}.tmp`,
): void {
  const folder = dirname(path);
  makeOwnerOnlyFolder(folder);
  const beside = join(folder, besideName);
  try {
    const options: WriteFileOptions = { mode: 0o600, flag: 'wx', flush: true };
    writeFileSync(beside, content, options);
    renameSync(beside, path);
  } catch (error) {
    rmSync(beside, { force: true });
    throw error;
  }
  keepNames(folder);
}

/** Makes an empty file that only this account can read, unless there is one. */
export function makeOwnerOnlyFile(path: string): void {
  closeSync(openSync(path, 'a', 0o600));
}

/** Makes a folder, and those above it that are missing, that only this account can enter. */
export function makeOwnerOnlyFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
}

/** A rename or a new entry lasts once its folder is on the disk; Windows has no such step and opens no folder. */
export function keepNames(folder: string): void {
  if (process.platform === 'win32') return;
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}
