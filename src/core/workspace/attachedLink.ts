import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { commitAt, git } from '../git/gitProcess.ts';
import { commonDirOf } from '../git/repoConfig.ts';
import { keptHead } from './savedWork.ts';
import type { Trash } from './trash.ts';
import type { TaskCopy } from './workspace.ts';
import {
  exists,
  passLink,
  registeredLink,
  type WorktreeLink,
  worktreeLink,
  writeLink,
} from './worktreeFolder.ts';

/**
 * How a copy hangs on its repository. Where that was lost, by a deleted `.git` file or a `git worktree prune` while the
 * disk was away, the files hang on the task's branch again, as they are.
 */
export async function attachedLink(copy: TaskCopy, trash: Trash): Promise<WorktreeLink> {
  const { cwd, branch, repoDir, taskId } = copy;
  const link = await worktreeLink(cwd);
  if (link && (await exists(link.ownDir))) return link;
  const registered = await registeredLink(await commonDirOf(repoDir), cwd);
  if (registered) {
    await writeLink(cwd, cwd, registered);
    return registered;
  }
  const onBranch = (await commitAt(repoDir, `refs/heads/${branch}`)) !== null;
  const start = onBranch ? branch : ((await keptHead(repoDir, taskId)) ?? 'HEAD');
  const empty = await trash.place(taskId);
  const add = ['worktree', 'add', '--quiet', '--no-checkout', ...(onBranch ? [] : ['--detach'])];
  await git(repoDir, [...WITHOUT_HOOKS, ...add, empty, start]);
  const made = await passLink(empty, cwd);
  await git(cwd, [...WITHOUT_HOOKS, 'reset', '--quiet']);
  return made;
}
