import { mkdir } from 'node:fs/promises';
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { commitAt, git } from '../git/gitProcess.ts';
import { commonDirOf } from '../git/repoConfig.ts';
import { deleteBranch, forgetTask, markTaskBranch } from '../git/taskRemotes.ts';
import { attachedLink } from './attachedLink.ts';
import { type CopiesGround, copyFolder, findCopy, holdsFiles, taskBranches } from './copyPlaces.ts';
import { newsOf } from './folderTree.ts';
import { removeCopy } from './removeCopy.ts';
import {
  defaultTaskBranch,
  type StartBase,
  type TaskCopy,
  type TaskCopyRequest,
  type TaskWorkspace,
} from './workspace.ts';
import { exists, forgetWorktree, moveWorktree, registeredLink, worktreeLink } from './worktreeFolder.ts';

type AssignedBase = NonNullable<TaskCopyRequest['base']>;

const EDITED = 'The working copy has edits; nothing was replaced.';
const OTHER_COMMITS = 'The working copy has other commits; nothing was replaced.';

/**
 * The task's copy as it stands, or a new one. A new one is made in the trash and moves to its place once it is whole:
 * whenever the process ends, a task has a whole copy or none.
 */
export async function makeCopy(
  ground: CopiesGround,
  taskId: string,
  request: TaskCopyRequest & { readonly repoDir: string },
  startBase: (repoDir: string) => Promise<StartBase>,
): Promise<TaskWorkspace> {
  const { worktreesDir, trash } = ground;
  const { repoDir, branch = defaultTaskBranch(taskId) } = request;
  const cwd = copyFolder(worktreesDir, taskId);
  const commonDir = await commonDirOf(repoDir);
  await trash.leftoversForgotten;
  if (await isCopyOf(commonDir, cwd)) {
    const [own = branch] = (await taskBranches(repoDir, taskId)).keys();
    const copy = { taskId, cwd, branch: own, repoDir };
    await attachedLink(copy, trash);
    if (request.base) await standAt(copy, request.base);
    return copy;
  }
  if (await holdsFiles(cwd)) {
    // Such as the copy of a start that was taken back before the task went to another project.
    await removeCopy(ground, (await findCopy(worktreesDir, taskId)) ?? { taskId, cwd, branch, repoDir });
  }
  // Git holds a branch for a copy whose folder was deleted, and gives its place to no other.
  const lost = await registeredLink(commonDir, cwd);
  if (lost) await forgetWorktree(lost);
  return newCopy(
    ground,
    { taskId, cwd, branch, repoDir },
    { ...request, commonDir },
    await startBase(repoDir),
  );
}

/** Whether a repository's copy lies there. One that has moved since still knows its copies by their places. */
async function isCopyOf(commonDir: string, cwd: string): Promise<boolean> {
  const link = await worktreeLink(cwd);
  if (link?.commonDir === commonDir) return true;
  const isElsewhere = link !== undefined && (await exists(link.ownDir));
  if (isElsewhere || !(await holdsFiles(cwd))) return false;
  return (await registeredLink(commonDir, cwd)) !== undefined;
}

async function newCopy(
  ground: CopiesGround,
  copy: TaskCopy,
  request: TaskCopyRequest & { readonly commonDir: string },
  newest: StartBase,
): Promise<TaskWorkspace> {
  const { taskId, cwd, branch, repoDir } = copy;
  // A branch that an earlier copy left is never made again.
  const left = await commitAt(repoDir, `refs/heads/${branch}`);
  if (left !== null && request.base) mustBeAssigned(left, request.base);
  const sha = request.base?.headSha ?? left ?? newest.sha;
  // One that was there and isn't the task's is the person's, and stays as it is. A new one has its mark first: what an
  // interrupted start leaves of it is the task's.
  if (left === null || (await taskBranches(repoDir, taskId)).has(branch)) {
    await markTaskBranch(repoDir, branch, taskId, request.origin);
  }
  let made: CheckedOut | undefined;
  try {
    made = await checkedOut(ground, copy, request.commonDir, left === null ? sha : undefined);
    if (left !== null && left !== sha) await keepReset(made.place, sha);
    await mkdir(ground.worktreesDir, { recursive: true, mode: 0o700 });
    await moveWorktree(made.place, cwd);
  } catch (error) {
    if (made) await ground.trash.throwAway(made.place);
    // Git leaves a new branch also where it could not check it out.
    if (left === null) {
      await deleteBranch(repoDir, branch, sha);
      await forgetTask(repoDir, taskId);
    }
    throw error;
  }
  return { ...copy, acquired: { source: made.source, base: { ...newest, sha } } };
}

interface CheckedOut {
  readonly source: 'new' | 'pool';
  readonly place: string;
}

/** A tree in the trash with the branch checked out, which is made at `start` unless it is there already. */
async function checkedOut(
  { trash, pool }: CopiesGround,
  { taskId, branch, repoDir }: TaskCopy,
  commonDir: string,
  start: string | undefined,
): Promise<CheckedOut> {
  const warm = await pool?.take(commonDir);
  if (warm !== undefined) {
    const at = start === undefined ? ['--no-guess', branch] : ['--no-track', '-c', branch, start];
    try {
      await git(warm, [...WITHOUT_HOOKS, 'switch', '--quiet', ...at]);
      return { source: 'pool', place: warm };
    } catch {
      // Where the copy isn't to blame, a new one fails in the same way.
      await trash.throwAway(warm);
    }
  }
  const place = await trash.place(taskId);
  const at = start === undefined ? [place, branch] : ['--no-track', '-b', branch, place, start];
  await git(repoDir, [...WITHOUT_HOOKS, 'worktree', 'add', '--quiet', ...at]);
  return { source: 'new', place };
}

/** Puts a copy at the commit that its start names, unless that would replace anything. */
async function standAt({ cwd, branch }: TaskCopy, base: AssignedBase): Promise<void> {
  const head = await commitAt(cwd, `refs/heads/${branch}`);
  if ((await newsOf(cwd)).length > 0) throw new Error(EDITED);
  // In the middle of a rebase it stands elsewhere than its branch.
  if (head === null || head !== (await commitAt(cwd, 'HEAD'))) throw new Error(OTHER_COMMITS);
  mustBeAssigned(head, base);
  if (head !== base.headSha) await keepReset(cwd, base.headSha);
}

function mustBeAssigned(head: string, { headSha, previousHead }: AssignedBase): void {
  if (head !== headSha && head !== previousHead) throw new Error(OTHER_COMMITS);
}

/** Refuses an edit that was made since the look at the copy. */
async function keepReset(cwd: string, sha: string): Promise<void> {
  await git(cwd, [...WITHOUT_HOOKS, 'reset', '--quiet', '--keep', sha]);
}
