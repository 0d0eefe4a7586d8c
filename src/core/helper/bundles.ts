import { mkdir, open, readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { PLACED_COPY_CHUNK_BYTES } from '../../shared/link/placedWork.ts';
import { BUNDLED_REF } from '../../shared/link/workOrders.ts';
import { digestOf } from '../common/digest.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { commitAt, git } from '../git/gitProcess.ts';

export interface BundledWork {
  readonly task: string;
  readonly repoDir: string;
  readonly head: string;
  /** Refs and commits of which the reader has everything. */
  readonly without: readonly string[];
}

interface Piece {
  readonly size: number;
  /** Base64. */
  readonly data: string;
}

/** Commits as files that cross to another computer in pieces, both ways. */
export class Bundles {
  readonly #folder: string;
  readonly #queue: QueueOfOne;

  /** Whoever bundles the same repositories into other folders has to share the queue. */
  constructor(folder: string, queue = new QueueOfOne()) {
    this.#folder = folder;
    this.#queue = queue;
  }

  /** A piece of the bundle with the head's own commits. Size 0 where it has none. */
  async read(work: BundledWork, offset: number): Promise<Piece> {
    const path = join(this.#folder, `${work.task}.${digestOf([work.head, work.without]).slice(0, 24)}`);
    if (offset === 0 && !(await this.#queue.run(() => this.#write(path, work)))) return { size: 0, data: '' };
    return pieceOf(path, offset);
  }

  /** Takes a piece of a bundle that the home brings. */
  async take(
    task: string,
    { offset, data }: { readonly offset: number; readonly data: string },
  ): Promise<void> {
    await writePiece(this.#brought(task), offset, data);
  }

  /** Gives a repository what the home has brought for a task; the ref then names it there. */
  async unpack(task: string, repoDir: string, ref: string): Promise<void> {
    const path = this.#brought(task);
    if ((await unlessMissing(stat(path))) === undefined) return;
    const quietly = ['--quiet', '--no-write-fetch-head', '--no-auto-maintenance', '--no-tags'];
    await git(repoDir, [...WITHOUT_HOOKS, 'fetch', ...quietly, path, `+${BUNDLED_REF}:${ref}`]);
    await rm(path);
  }

  async forget(task: string): Promise<void> {
    for (const name of (await unlessMissing(readdir(this.#folder))) ?? []) {
      if (name.startsWith(`${task}.`)) await rm(join(this.#folder, name), { force: true });
    }
  }

  #brought(task: string): string {
    return join(this.#folder, `${task}.brought`);
  }

  /** One after another, since they share the ref. False where there is nothing to send. */
  async #write(path: string, { task, repoDir, head, without }: BundledWork): Promise<boolean> {
    const known: string[] = [];
    for (const one of without) if ((await commitAt(repoDir, one)) !== null) known.push(`^${one}`);
    if ((await git(repoDir, ['rev-list', '--max-count=1', head, ...known])) === '') return false;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    for (const name of await readdir(this.#folder)) {
      const isOlder = name.startsWith(`${task}.`) && name !== basename(path) && !name.endsWith('.brought');
      if (isOlder) await rm(join(this.#folder, name), { force: true });
    }
    await git(repoDir, [...WITHOUT_HOOKS, 'update-ref', BUNDLED_REF, head]);
    await git(repoDir, [...WITHOUT_HOOKS, 'bundle', 'create', '--quiet', path, BUNDLED_REF, ...known]);
    await git(repoDir, [...WITHOUT_HOOKS, 'update-ref', '-d', BUNDLED_REF]);
    return true;
  }
}

async function pieceOf(path: string, offset: number): Promise<Piece> {
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    const buffer = Buffer.alloc(Math.max(0, Math.min(PLACED_COPY_CHUNK_BYTES, size - offset)));
    const { bytesRead } = await file.read(buffer, 0, buffer.length, offset);
    return { size, data: buffer.subarray(0, bytesRead).toString('base64') };
  } finally {
    await file.close();
  }
}

/** Writes a piece at its place in a file, which the first one begins anew. */
export async function writePiece(path: string, offset: number, data: string): Promise<void> {
  await mkdir(join(path, '..'), { recursive: true, mode: 0o700 });
  const file = await open(path, offset === 0 ? 'w' : 'r+', 0o600);
  try {
    if (offset > (await file.stat()).size) throw new Error('A piece of that file is missing.');
    await file.write(Buffer.from(data, 'base64'), 0, null, offset);
  } finally {
    await file.close();
  }
}
