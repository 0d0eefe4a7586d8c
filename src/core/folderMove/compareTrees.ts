import type { BigIntStats, Dirent } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { closeSync, lstatSync, openSync, readdirSync, readlinkSync, readSync } from '../common/plainFs.ts';

export interface CompareOptions {
  /** What lies at the top of either folder and isn't looked at. */
  readonly without?: (name: string) => boolean;
  readonly done?: (count: number) => void;
  readonly signal?: AbortSignal | undefined;
}

/** How long the thread is held at a time. */
const TURN_MS = 20;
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
  let turnEnds = performance.now() + TURN_MS;
  const names = (folder: string, isTop: boolean) =>
    readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !(isTop && without(name)))
      .sort((one, other) => (one.name < other.name ? -1 : 1));

  const compareFolder = async (way: string): Promise<void> => {
    const [own, copied] = [names(join(from, way), way === ''), names(join(copy, way), way === '')];
    const odd = own.find(({ name }, place) => copied[place]?.name !== name) ?? copied[own.length];
    if (odd) throw difference(join(way, odd.name), 'is only in one of the two folders');
    for (const [place, entry] of own.entries()) {
      const path = join(way, entry.name);
      if (kindOf(entry) !== kindOf(copied[place] ?? entry)) throw difference(path, 'has a different kind');
      if (entry.isFile()) compareFile(path);
      else if (entry.isDirectory()) await compareFolder(path);
      else if (entry.isSymbolicLink() && readlinkSync(join(from, path)) !== readlinkSync(join(copy, path))) {
        throw difference(path, 'leads to a different place');
      }
      count += 1;
      if (performance.now() < turnEnds) continue;
      done?.(count);
      await nextTurn();
      signal?.throwIfAborted();
      turnEnds = performance.now() + TURN_MS;
    }
  };

  const compareFile = (path: string) => {
    const [own, copied] = [from, copy].map((folder) => lstatSync(join(folder, path), { bigint: true })) as [
      BigIntStats,
      BigIntStats,
    ];
    if (own.size !== copied.size) throw difference(path, 'has a different size');
    if (own.mtimeNs !== copied.mtimeNs) throw difference(path, 'has a different time');
    if (own.size > 0n && !sameBytes(join(from, path), join(copy, path), pieces)) {
      throw difference(path, 'has different contents');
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

function sameBytes(one: string, other: string, [first, second]: readonly [Buffer, Buffer]): boolean {
  const files = [openSync(one, 'r')];
  try {
    files.push(openSync(other, 'r'));
    const [own = 0, copied = 0] = files;
    for (;;) {
      const length = filled(own, first);
      if (length !== filled(copied, second)) return false;
      if (first.compare(second, 0, length, 0, length) !== 0) return false;
      if (length < PIECE_BYTES) return true;
    }
  } finally {
    for (const file of files) closeSync(file);
  }
}

/** A read may bring less than there is. */
function filled(file: number, piece: Buffer): number {
  let length = 0;
  while (length < piece.length) {
    const read = readSync(file, piece, length, piece.length - length, null);
    if (read === 0) break;
    length += read;
  }
  return length;
}
