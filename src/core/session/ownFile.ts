// Waits for computers that run work, which get the person's own resources.

import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { pathWithin } from '../common/pathWithin.ts';

/** A pipe in a file's place holds nobody up, and a link put there after the path was looked at is not followed. */
const PLUGIN_FILE_OPEN = constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOFOLLOW;

/**
 * Reads one listed file of a folder whole. Rejects when it is no longer the file that was listed: it leads out of the
 * folder, is no plain file, or has another size.
 */
export async function ownFile(
  root: string,
  path: string,
  size: number,
): Promise<{ readonly data: Buffer; readonly mode: number }> {
  const place = await pathWithin(root, path);
  if (place === undefined) throw new Error(`${path} leads out of its folder.`);
  const file = await open(place, PLUGIN_FILE_OPEN);
  try {
    const found = await file.stat();
    if (!found.isFile() || found.size !== size) throw changed(path);
    // One byte more than listed tells a file that grows while it is read.
    const data = Buffer.alloc(size + 1);
    let length = 0;
    while (length < data.length) {
      const { bytesRead } = await file.read(data, length, data.length - length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    if (length !== size) throw changed(path);
    return { data: data.subarray(0, size), mode: found.mode };
  } finally {
    await file.close();
  }
}

function changed(path: string): Error {
  return new Error(`${path} is no longer the file that was listed.`);
}
