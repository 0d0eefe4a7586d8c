import { once } from 'node:events';
import { constants } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { basename, extname, resolve, sep } from 'node:path';
import type { Readable } from 'node:stream';
import { errorCode } from '../../common/errorCode.ts';
import { pathWithin } from '../../common/pathWithin.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { ForgeError } from '../failures.ts';

/** A large file takes its time. */
export const UPLOAD_LIMIT_MS = 30 * 60_000;

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  zip: 'application/zip',
  gz: 'application/gzip',
  tgz: 'application/gzip',
  tar: 'application/x-tar',
  xz: 'application/x-xz',
  dmg: 'application/x-apple-diskimage',
  pkg: 'application/octet-stream',
  deb: 'application/vnd.debian.binary-package',
  rpm: 'application/x-rpm',
  appimage: 'application/vnd.appimage',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  json: 'application/json',
  txt: 'text/plain',
  md: 'text/markdown',
};

/** A file that a crewmate built, opened to be sent to a release. */
export interface ReleaseFile {
  readonly name: string;
  readonly size: number;
  readonly mediaType: string;
  readonly stream: Readable;
}

/** Opens a plain file of a task's working copy; no link leads out of it, whichever part of the path is one. */
export async function takeReleaseFile(workingCopy: string, file: string): Promise<ReleaseFile> {
  try {
    return await opened(workingCopy, file);
  } catch (error) {
    if (error instanceof ForgeError) throw error;
    // Such as a file that this account may not read, or a name that no file can have.
    throw refusal(`${file} can't be opened (${errorCode(error) ?? error})`);
  }
}

/** Closes the file once it was sent, or wasn't. */
export async function thenClosed<Answer>(file: ReleaseFile, send: () => Promise<Answer>): Promise<Answer> {
  try {
    return await send();
  } finally {
    file.stream.destroy();
    if (!file.stream.closed) await once(file.stream, 'close');
  }
}

async function opened(workingCopy: string, file: string): Promise<ReleaseFile> {
  const path = resolve(workingCopy, file);
  if (!path.startsWith(resolve(workingCopy) + sep)) throw leadsOut(file);
  const found = await unlessMissing(lstat(path));
  if (found === undefined) throw refusal(`There is no ${file} in the working copy`);
  if (found.isSymbolicLink()) throw refusal(`${file} is a link`);
  // Opening a pipe would wait for whoever writes into it.
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const handle = await open(path, flags);
  try {
    return await openedFile(workingCopy, file, handle);
  } catch (error) {
    await handle.close();
    throw error;
  }
}

async function openedFile(workingCopy: string, file: string, handle: FileHandle): Promise<ReleaseFile> {
  const real = await pathWithin(workingCopy, file);
  const [opened, named] = await Promise.all([handle.stat(), real && lstat(real)]);
  // A folder of the path could have become a link since.
  if (!named || opened.ino !== named.ino || opened.dev !== named.dev) {
    throw leadsOut(file);
  }
  if (!opened.isFile()) throw refusal(`${file} is no plain file`);
  return {
    name: basename(file),
    size: opened.size,
    mediaType: MEDIA_TYPES[extname(file).slice(1).toLowerCase()] ?? 'application/octet-stream',
    stream: handle.createReadStream(),
  };
}

function leadsOut(file: string): ForgeError {
  return refusal(`${file} must lie inside the working copy, never a link that leads out of it`);
}

function refusal(words: string): ForgeError {
  return new ForgeError('refused', words, { beforeSend: true });
}
