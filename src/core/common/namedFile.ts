import { closeSync, constants, fstatSync, openSync, readSync, realpathSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { wayInto } from './pathWithin.ts';

/** A pipe in a file's place holds nobody up, and a link put there after the path was looked at is not followed. */
const OPENING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOFOLLOW ?? 0);

export interface NamedFileBounds {
  /** No more than this is read, however long the file is or grows. */
  readonly limitBytes: number;
  /** The folder that it has to lie in. */
  readonly within?: string;
}

export interface NamedFile {
  readonly data: Buffer;
  readonly mode: number;
  /** False where the file goes on behind the limit. */
  readonly isWhole: boolean;
}

/**
 * Reads a file that somebody else names: it may be a link to a key, a device that never ends, or a pipe that nobody
 * writes to. Links are followed, and what they lead to must be a plain file, within the folder where there is one. Throws
 * for anything else.
 */
export function readNamedFile(path: string, { limitBytes, within }: NamedFileBounds): NamedFile {
  const place = within === undefined ? realpathSync(path) : placeIn(within, path);
  if (place === undefined) throw new Error(`${path} leads out of its folder.`);
  const file = openSync(place, OPENING);
  try {
    const { mode, size } = plainFile(path, fstatSync(file));
    // One byte more tells whether the file goes on. Some tell no size.
    const data = Buffer.alloc(Math.min(limitBytes, size || limitBytes) + 1);
    let length = 0;
    for (let read = -1; read !== 0 && length < data.length; length += read) {
      read = readSync(file, data, length, data.length - length, null);
    }
    return { data: data.subarray(0, Math.min(length, limitBytes)), mode, isWhole: length < data.length };
  } finally {
    closeSync(file);
  }
}

/**
 * Where a path within a folder really leads, with every link followed; nothing where that is outside, or among what git
 * keeps for itself. Throws where there is no such file.
 */
export function placeIn(folder: string, path: string): string | undefined {
  const place = realpathSync(resolve(folder, path));
  const way = wayInto(realpathSync(folder), place);
  const isGits = way?.split(sep).some((name) => name.toLowerCase() === '.git');
  return way === undefined || isGits ? undefined : place;
}

/** What was opened, if it is a file with an end. */
export function plainFile<Found extends { isFile(): boolean }>(path: string, found: Found): Found {
  if (!found.isFile()) throw new Error(`${path} is no plain file.`);
  return found;
}
