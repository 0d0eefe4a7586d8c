import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { git, gitFields } from '../git/gitProcess.ts';
import { BackgroundWork } from './backgroundWork.ts';
import type { Trash } from './trash.ts';
import { exists, moveWorktree, type WorktreeLink, worktreeLink } from './worktreeFolder.ts';

/** How many working copies are kept ready, whatever their repositories. */
const POOL_SIZE = 4;
/** What a parked copy keeps in its repository; the rest, such as the log of its head, tells of the task before. */
const KEPT_OF_COPY: ReadonlySet<string> = new Set(['HEAD', 'commondir', 'gitdir', 'index']);
/** Settings and repositories of the copy's own, which the next task would work with unasked. */
const NEVER_PARKED = ['config.worktree', 'modules'];

/** Working copies of closed tasks, clean and ready for the next task of their repository. */
export class Pool {
  readonly #dir: string;
  readonly #trash: Trash;
  readonly #takes = new QueueOfOne();
  readonly #parkings = new BackgroundWork();

  constructor(dir: string, trash: Trash) {
    this.#dir = dir;
    this.#trash = trash;
  }

  /** Moves a copy of the repository into the trash's care, from where it can take its new place. */
  take(commonDir: string): Promise<string | undefined> {
    return this.#takes.run(async () => {
      for (const folder of await this.#parked()) {
        const link = await worktreeLink(folder);
        if (link === undefined || !(await exists(link.ownDir))) await this.#trash.throwAway(folder);
        else if (link.commonDir === commonDir) {
          const place = await this.#trash.place(basename(folder));
          await moveWorktree(folder, place);
          return place;
        }
      }
      return undefined;
    });
  }

  /** Cleans a copy that lies in the trash, in the background, and parks it at the commit. */
  park(folder: string, link: WorktreeLink, sha: string): void {
    this.#parkings.follow(this.#park(folder, link, sha), `${folder} could not be parked`);
  }

  settled(): Promise<void> {
    return this.#parkings.settled();
  }

  async #park(folder: string, link: WorktreeLink, sha: string): Promise<void> {
    if (!(await cleaned(folder, link, sha).catch(() => false))) return this.#trash.throwAway(folder);
    await mkdir(this.#dir, { recursive: true, mode: 0o700 });
    await moveWorktree(folder, join(this.#dir, basename(folder)));
    for (const surplus of (await this.#parked()).slice(POOL_SIZE)) await this.#trash.throwAway(surplus);
  }

  /** The newest first. */
  async #parked(): Promise<readonly string[]> {
    const folders = ((await unlessMissing(readdir(this.#dir))) ?? []).map((name) => join(this.#dir, name));
    const times = new Map<string, number>();
    for (const folder of folders) times.set(folder, (await stat(folder)).ctimeMs);
    return folders.toSorted((one, other) => (times.get(other) ?? 0) - (times.get(one) ?? 0));
  }
}

/** Makes a copy as good as new, ignored files included; false when it can't be told to be. */
async function cleaned(folder: string, { ownDir }: WorktreeLink, sha: string): Promise<boolean> {
  const owned = await readdir(ownDir);
  if (owned.some((name) => NEVER_PARKED.includes(name))) return false;
  // Git passes over changes of files that are marked so.
  const marked = await gitFields(folder, ['ls-files', '-v', '-z']);
  if (marked.some((file) => /^[a-zS] /.test(file))) return false;
  for (const name of owned) {
    if (!KEPT_OF_COPY.has(name)) await rm(join(ownDir, name), { recursive: true });
  }
  const unlogged = [...WITHOUT_HOOKS, '-c', 'core.logAllRefUpdates=false'];
  await git(folder, [...unlogged, 'checkout', '--quiet', '--force', '--detach', sha]);
  await git(folder, [...WITHOUT_HOOKS, 'clean', '-ffdxq']);
  return (await git(folder, [...WITHOUT_HOOKS, 'status', '--porcelain', '--ignored'])) === '';
}
