import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import { closeSync, fstatSync, openSync, readdirSync, readlinkSync, readSync } from '../common/plainFs.ts';
import { ShortTurns } from './shortTurns.ts';

export interface CompareOptions {
  /** What lies at the top of either folder and isn't looked at. */
  readonly without?: (name: string) => boolean;
  readonly done?: (count: number) => void;
  readonly signal?: AbortSignal | undefined;
}

const PIECE_BYTES = 1024 * 1024;

/**
 * Checks that the second folder is a faithful copy of the first, down to times and bytes, and answers how many files and
 * folders it looked at. Rejects with the first difference.
 */
export async function compareTrees(
  from: string,
  copy: string,
  options: CompareOptions = {},
): Promise<number> {
  const { without = () => false, done, signal } = options;
  const pieces = [Buffer.allocUnsafe(PIECE_BYTES), Buffer.allocUnsafe(PIECE_BYTES)] as const;
  let count = 0;
  const turns = new ShortTurns();
  const names = (folder: string, isTop: boolean) =>
    readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !(isTop && without(name)))
      .sort((one, other) => (one.name < other.name ? -1 : 1));

  const compareFolder = async (way: string): Promise<void> => {
    const [own, copied] = [names(join(from, way), way === ''), names(join(copy, way), way === '')];
    const odd = own.find(({ name }, place) => copied[place]?.name !== name) ?? copied[own.length];
    if (odd) throw difference(join(way, odd.name), 'is only in one of the two folders');
    for (const [place, entry] of own.entries()) {
      const path = way === '' ? entry.name : `${way}/${entry.name}`;
      if (kindOf(entry) !== kindOf(copied[place] ?? entry)) throw difference(path, 'has a different kind');
      if (entry.isFile()) compareFile(path);
      else if (entry.isDirectory()) await compareFolder(path);
      else if (entry.isSymbolicLink() && readlinkSync(join(from, path)) !== readlinkSync(join(copy, path))) {
        throw difference(path, 'leads to a different place');
      }
      count += 1;
      if (!turns.isOver) continue;
      done?.(count);
      await turns.next();
      signal?.throwIfAborted();
    }
  };

  /** Both are open before anything is asked of them, which is faster than to look each up by its path again. */
  const compareFile = (path: string) => {
    const files = [openSync(`${from}/${path}`, 'r')];
    try {
      files.push(openSync(`${copy}/${path}`, 'r'));
      const [own = 0, copied = 0] = files;
      const [{ size, mtimeMs }, other] = [fstatSync(own), fstatSync(copied)];
      if (size !== other.size) throw difference(path, 'has a different size');
      if (mtimeMs !== other.mtimeMs) throw difference(path, 'has a different time');
      if (!sameBytes(own, copied, size, pieces)) throw difference(path, 'has different contents');
    } finally {
      for (const file of files) closeSync(file);
    }
  };

  await compareFolder('');
  done?.(count);
  return count;
}

function difference(path: string, what: string): Error {
  return new Error(`The copy of ${path} ${what}.`);
}

function kindOf(entry: Dirent): string {
  if (entry.isFile()) return 'file';
  if (entry.isDirectory()) return 'folder';
  return entry.isSymbolicLink() ? 'link' : 'other';
}

/** Both files have that size. One that grows meanwhile is told by its time. */
function sameBytes(
  own: number,
  copied: number,
  size: number,
  [first, second]: readonly [Buffer, Buffer],
): boolean {
  for (let left = size; left > 0; ) {
    const length = Math.min(left, PIECE_BYTES);
    if (!fills(own, first, length) || !fills(copied, second, length)) return false;
    if (first.compare(second, 0, length, 0, length) !== 0) return false;
    left -= length;
  }
  return true;
}

/** A read may bring less than there is; false where the file ends too early. */
function fills(file: number, piece: Buffer, length: number): boolean {
  for (let filled = 0; filled < length; ) {
    const read = readSync(file, piece, filled, length - filled, null);
    if (read === 0) return false;
    filled += read;
  }
  return true;
}
