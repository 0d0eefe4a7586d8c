import { constants, type Stats } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { cutText } from '../../shared/common/cutText.ts';
import { PICTURE_TYPE_BYTES, pictureTypeOf } from '../../shared/common/pictureType.ts';
import {
  ATTACHMENT_MAX_BYTES,
  type ChosenFile,
  type DroppedPath,
  FILE_NAME_MAX_CHARS,
  FILE_PATH_MAX_CHARS,
} from '../../shared/records/attachment.ts';

/** How a file begins that only leads to another one: a Windows shortcut, and an alias of the Mac's Finder. */
const SHORTCUTS = [
  Buffer.from('4c0000000114020000000000', 'hex'),
  Buffer.from('book\0\0\0\0mark\0\0\0\0', 'latin1'),
];
const LEADING_BYTES = Math.max(PICTURE_TYPE_BYTES, ...SHORTCUTS.map(({ length }) => length));

/** A file that a person picked, read only as far as its content allows. What can't be taken is an answer, never an error. */
export async function importChosenFile(path: string): Promise<ChosenFile> {
  const name = cutText(basename(path), FILE_NAME_MAX_CHARS);
  try {
    const place = await placeOf(path);
    if (place.kind === 'other') return { kind: 'unreadable', name };
    if (place.kind !== 'regular') return { kind: place.kind, name };
    return await withFile(path, (file) => readChosen(file, name, path));
  } catch {
    return { kind: 'unreadable', name };
  }
}

/** What lies where a dropped file says it does. */
export async function inspectPath(path: string): Promise<DroppedPath> {
  try {
    const { kind } = await placeOf(path);
    if (kind === 'regular' || kind === 'folder') return { kind, path: resolve(path) };
    return { kind };
  } catch {
    return { kind: 'other' };
  }
}

async function readChosen(file: FileHandle, name: string, path: string): Promise<ChosenFile> {
  const { size } = await file.stat();
  const mimeType = pictureTypeOf(await readAt(file, 0, PICTURE_TYPE_BYTES));
  if (size > ATTACHMENT_MAX_BYTES) return { kind: 'too-big', name, image: mimeType !== undefined };
  if (mimeType !== undefined) {
    return { kind: 'image', name, mimeType, data: (await readAt(file, 0, size)).toString('base64') };
  }
  const text = await readText(file, size);
  return text === undefined
    ? { kind: 'unsupported', name, path: resolve(path) }
    : { kind: 'text', name, data: text.toString('base64') };
}

const BLOCK_BYTES = 64 * 1_024;

/** The bytes of a text in strict UTF-8; nothing as soon as a piece of them is something else. */
async function readText(file: FileHandle, size: number): Promise<Buffer | undefined> {
  const decoder = new TextDecoder('utf-8', { fatal: true });
  const blocks: Buffer[] = [];
  try {
    for (let at = 0; at < size; at += BLOCK_BYTES) {
      const block = await readAt(file, at, Math.min(BLOCK_BYTES, size - at));
      decoder.decode(block, { stream: true });
      blocks.push(block);
    }
    decoder.decode();
  } catch (error) {
    if (error instanceof TypeError) return undefined;
    throw error;
  }
  return Buffer.concat(blocks);
}

async function placeOf(
  path: string,
): Promise<{ readonly kind: 'regular' | 'folder' | 'shortcut' | 'other' }> {
  if (path.length > FILE_PATH_MAX_CHARS) return { kind: 'other' };
  const stats = await lstat(path);
  if (stats.isDirectory()) return { kind: 'folder' };
  if (stats.isSymbolicLink() || (await leadsElsewhere(path, stats))) return { kind: 'shortcut' };
  return { kind: stats.isFile() ? 'regular' : 'other' };
}

async function leadsElsewhere(path: string, stats: Stats): Promise<boolean> {
  if (!stats.isFile()) return false;
  const beginning = await withFile(path, (file) => readAt(file, 0, LEADING_BYTES));
  return SHORTCUTS.some((shortcut) => beginning.subarray(0, shortcut.length).equals(shortcut));
}

/** What takes the file's place meanwhile, such as a pipe that nobody writes to, must not hold this up. */
async function withFile<Result>(path: string, work: (file: FileHandle) => Promise<Result>): Promise<Result> {
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    return await work(file);
  } finally {
    await file.close();
  }
}

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
  return buffer.subarray(0, bytesRead);
}
