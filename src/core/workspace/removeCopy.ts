import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { defaultBranchOf } from '../git/defaultBranch.ts';
import { commitAt, git } from '../git/gitProcess.ts';
import { deleteBranch, forgetTask } from '../git/taskRemotes.ts';
import { refuseMounts } from '../processes/mounts.ts';
import { attachedLink } from './attachedLink.ts';
import { type CopiesGround, copyFolder, holdsFiles, taskBranches } from './copyPlaces.ts';
import { writeFolderTree } from './folderTree.ts';
import type { Pool } from './pool.ts';
import { saveWork } from './savedWork.ts';
import type { Trash } from './trash.ts';
import { keptRefFor, type RemovedCopy, type TaskCopy, UnsavedCopyError } from './workspace.ts';
import {
  exists,
  moveWorktree,
  projectFolder,
  registeredLink,
  type WorktreeLink,
  worktreeLink,
} from './worktreeFolder.ts';

interface SavedCopy {
  /** The task's branches with the heads that are saved by now. */
  readonly branches: ReadonlyMap<string, string>;
  /** Nothing where the folder was empty or gone. */
  readonly link: WorktreeLink | undefined;
  readonly hadWork: boolean;
}

/**
 * Removes a copy once its work is saved. Where that was cut short, another call finishes it. Only a copy whose
 * repository is gone goes unsaved.
 */
export async function removeCopy(
  ground: CopiesGround,
  copy: TaskCopy,
  keepBranch = false,
): Promise<RemovedCopy> {
  const { trash, pool, worktreesDir } = ground;
  const { taskId } = copy;
  const cwd = copyFolder(worktreesDir, taskId);
  const unsaved = (error: unknown) => {
    throw new UnsavedCopyError(taskId, error);
  };
  await refuseMounts(cwd).catch(unsaved);
  const repoDir = await repositoryOf(cwd, copy.repoDir).catch(unsaved);
  if (repoDir === undefined) {
    await trash.throwAway(cwd);
    return { kept: null };
  }
  const { branches, link, hadWork } = await savedCopy(ground, { ...copy, cwd, repoDir }).catch(unsaved);
  if (pool && link && !hadWork) await park(pool, trash, { taskId, cwd, repoDir, link });
  else await trash.throwAway(cwd);
  for (const [branch, head] of keepBranch ? [] : branches) await deleteBranch(repoDir, branch, head);
  await forgetTask(repoDir, taskId);
  return { kept: await commitAt(repoDir, keptRefFor(taskId)) };
}

/**
 * Saves what a copy holds beyond the project's main branch under the task's kept reference, and leaves the copy as it is. Answers
 * the commit, or null where there is nothing to save.
 */
export async function keepWork(ground: CopiesGround, copy: TaskCopy): Promise<string | null> {
  const { hadWork } = await savedCopy(ground, copy);
  return hadWork ? commitAt(copy.repoDir, keptRefFor(copy.taskId)) : null;
}

/**
 * The repository that a copy belongs to, or nothing when it is gone. One whose folder has another name by now is found
 * beside its former place.
 */
async function repositoryOf(cwd: string, recorded: string): Promise<string | undefined> {
  const link = await worktreeLink(cwd);
  const repoDir = link ? projectFolder(link) : recorded;
  if (!(await repositoryGone(repoDir))) return repoDir;
  const around = dirname(repoDir);
  for (const entry of await readdir(around, { withFileTypes: true })) {
    const beside = join(around, entry.name);
    if (!entry.isDirectory()) continue;
    // What can't be read there is somebody else's.
    if (await registeredLink(join(beside, '.git'), cwd).catch(() => undefined)) return beside;
  }
  return undefined;
}

async function savedCopy(ground: CopiesGround, copy: TaskCopy): Promise<SavedCopy> {
  const { cwd, repoDir, taskId } = copy;
  const { trash, namingRule } = ground;
  const link = (await holdsFiles(cwd)) ? await attachedLink(copy, trash) : undefined;
  const [branches, head, tree] = await Promise.all([
    taskBranches(repoDir, taskId),
    link && commitAt(cwd, 'HEAD'),
    link && writeFolderTree(cwd, link.ownDir, await trash.place('index')),
  ]);
  const heads = [...(head ? [head] : []), ...branches.values()];
  return { branches, link, hadWork: await saveWork({ taskId, repoDir, heads, tree }, namingRule()) };
}

/** A project on a disk that isn't there just now is missed together with the folder that it lies in. */
async function repositoryGone(repoDir: string): Promise<boolean> {
  // Without a checkout, the folder is the repository itself.
  if ((await exists(join(repoDir, '.git'))) || (await exists(join(repoDir, 'HEAD')))) return false;
  if (await exists(dirname(repoDir))) return true;
  throw new Error(`${dirname(repoDir)} can't be reached.`);
}

async function park(
  pool: Pool,
  trash: Trash,
  { taskId, cwd, repoDir, link }: Omit<TaskCopy, 'branch'> & { readonly link: WorktreeLink },
): Promise<void> {
  const { fetched, local } = await defaultBranchOf(repoDir);
  const place = await trash.place(taskId);
  await moveWorktree(cwd, place);
  const sha = fetched ?? local ?? 'HEAD';
  // Git deletes no branch that a copy stands on.
  await git(place, [...WITHOUT_HOOKS, 'update-ref', '--no-deref', 'HEAD', sha]);
  pool.park(place, link, sha);
}
