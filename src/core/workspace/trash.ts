import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorCode } from '../common/errorCode.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { BackgroundWork } from './backgroundWork.ts';
import { exists, forgetWorktree, moveWorktree, worktreeLink } from './worktreeFolder.ts';

/**
 * The folder of what is on its way: trees that wait for their deletion, and those that are still being made. What a
 * process that has ended left there is nobody's, and the next one deletes it.
 */
export class Trash {
  readonly #dir: string;
  readonly #deleteTree: (folder: string) => Promise<void>;
  readonly #disk = new QueueOfOne();
  readonly #deletions = new BackgroundWork();
  /** Resolves once no repository takes what an earlier process left here for one of its working copies. */
  readonly leftoversForgotten: Promise<void>;

  constructor(dir: string, deleteTree: (folder: string) => Promise<void>) {
    this.#dir = dir;
    this.#deleteTree = deleteTree;
    const leftovers = entriesOf(dir);
    this.leftoversForgotten = this.#clear(leftovers);
  }

  /** A place for something that is being made. */
  async place(name: string): Promise<string> {
    await mkdir(this.#dir, { recursive: true, mode: 0o700 });
    return join(this.#dir, `${name}-${randomUUID().slice(0, 8)}`);
  }

  /** Takes a folder away and lets its repository forget it; the deletion runs on after that. */
  async throwAway(folder: string): Promise<void> {
    if (!(await exists(folder))) return;
    const place = await this.place(basename(folder));
    await moveWorktree(folder, place);
    await forget(place);
    this.#delete(place);
  }

  /** As `throwAway`, for a caller that waits for nothing. */
  throwAwaySoon(folder: string): void {
    this.#deletions.follow(this.throwAway(folder), `${folder} could not be thrown away`);
  }

  /** Resolves once everything thrown away so far is deleted. */
  async settled(): Promise<void> {
    await this.leftoversForgotten;
    await this.#deletions.settled();
  }

  async #clear(leftovers: readonly string[]): Promise<void> {
    for (const leftover of leftovers) {
      // One that can't be read is deleted all the same; its repository forgets it by itself, in time.
      await forget(leftover).catch((error: unknown) => console.error('[workspace] A lost copy:', error));
      this.#delete(leftover);
    }
  }

  #delete(folder: string): void {
    // One at a time: the disk is needed elsewhere.
    const deletion = this.#disk.run(() => this.#deleteTree(folder));
    this.#deletions.follow(deletion, `${folder} could not be deleted`);
  }
}

async function forget(folder: string): Promise<void> {
  const link = await worktreeLink(folder);
  if (link) await forgetWorktree(link);
}

function entriesOf(dir: string): readonly string[] {
  try {
    return readdirSync(dir).map((name) => join(dir, name));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
