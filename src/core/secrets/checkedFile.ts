import { createHash } from 'node:crypto';
import { type BigIntStats, constants } from 'node:fs';
import { access, chmod, copyFile, open, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { UseInvalidatedError } from './secretRequests.ts';

const PIECE_BYTES = 1 << 20;

/** A program or script as it was when the captain was asked about it. */
export interface CheckedFile {
  readonly path: string;
  readonly sha256: string;
  /** This account could change the file, so that a copy of it is kept. */
  readonly copied: boolean;
  /** What to run: the file while it is unchanged, and else the copy. A script finds its neighbours only beside the file. */
  current(): Promise<string>;
  dispose(): Promise<void>;
}

/** Reads a regular file whole, a piece at a time, and keeps a copy where this account could change it. */
export async function checkFile(path: string, copies: string, name: string): Promise<CheckedFile> {
  const seen = await stat(path, { bigint: true });
  if (!seen.isFile()) throw new Error('It is no regular file.');
  if (!(await canChange(path))) {
    const sha256 = await digestFile(path);
    return { path, sha256, copied: false, current: async () => path, dispose: async () => {} };
  }
  makeOwnerOnlyFolder(copies);
  const copy = join(copies, name);
  await copyFile(path, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  try {
    await chmod(copy, 0o500);
    const sha256 = await digestFile(copy);
    // It may have changed while it was copied, and then the look at the file tells of another one.
    const isUnchanged = async () =>
      isSameFile(seen, await stat(path, { bigint: true }).catch(() => undefined));
    return {
      ...{ path, sha256, copied: true },
      current: async () => {
        if (await isUnchanged()) return path;
        // Whoever could change the file could change its copy too.
        const kept = await digestFile(copy).catch(() => undefined);
        if (kept !== sha256) throw new UseInvalidatedError();
        return copy;
      },
      dispose: () => rm(copy, { force: true }),
    };
  } catch (error) {
    await rm(copy, { force: true });
    throw error;
  }
}

export async function digestFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  const file = await open(path);
  try {
    const piece = Buffer.allocUnsafe(PIECE_BYTES);
    while (true) {
      const { bytesRead } = await file.read(piece, 0, PIECE_BYTES);
      if (bytesRead === 0) return hash.digest('hex');
      hash.update(piece.subarray(0, bytesRead));
    }
  } finally {
    await file.close();
  }
}

/** Whoever can write to a folder on the way can put another file in its place, and an owner can let themselves write. */
export async function canChange(path: string): Promise<boolean> {
  const own = process.getuid?.();
  for (let one = path; ; one = dirname(one)) {
    const mayWrite = access(one, constants.W_OK).then(
      () => true,
      () => false,
    );
    if ((await mayWrite) || (await stat(one)).uid === own) return true;
    if (dirname(one) === one) return false;
  }
}

/** Any write changes the time of the last change, which nobody can set. */
function isSameFile(seen: BigIntStats, now: BigIntStats | undefined): boolean {
  return (
    now !== undefined &&
    seen.dev === now.dev &&
    seen.ino === now.ino &&
    seen.size === now.size &&
    seen.ctimeNs === now.ctimeNs
  );
}
