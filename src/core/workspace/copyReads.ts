import { defaultBranchOf } from '../git/defaultBranch.ts';
import { commitAt, git, gitFields, gitFound } from '../git/gitProcess.ts';
import { newsOf } from './folderTree.ts';
import { unlandedCommits } from './savedWork.ts';
import { type CheckedOut, defaultTaskBranch, type TaskCopy, type TaskWorkStatus } from './workspace.ts';
import { worktreeLink } from './worktreeFolder.ts';

export async function readCheckedOut(cwd: string): Promise<CheckedOut | null> {
  // Without its link, git would answer for a repository that the folder happens to lie in.
  if ((await worktreeLink(cwd)) === undefined) return null;
  const [head, branch] = await Promise.all([
    commitAt(cwd, 'HEAD'),
    gitFound(cwd, ['symbolic-ref', '--quiet', '--short', 'HEAD']),
  ]);
  return head === null ? null : { head, branch };
}

export async function readWorkStatus({ cwd, repoDir }: TaskCopy): Promise<TaskWorkStatus | null> {
  try {
    // Without its link, git would answer for a repository that the folder happens to lie in.
    if ((await worktreeLink(cwd)) === undefined) return null;
    const head = await commitAt(cwd, 'HEAD');
    const [news, unlanded] = await Promise.all([
      newsOf(cwd),
      unlandedCommits(repoDir, head === null ? [] : [head]),
    ]);
    return { dirty: news.length > 0, unlandedCommits: unlanded };
  } catch {
    return null;
  }
}

/** Every path that the head's own commits changed since they left the project's main branch. */
export async function readChangedFiles(repoDir: string, headSha: string): Promise<readonly string[] | null> {
  const head = await commitAt(repoDir, headSha);
  if (head === null) return null;
  const { local, fetched } = await defaultBranchOf(repoDir);
  const landed = [local, fetched].filter((commit) => commit !== null);
  const left = landed.length === 0 ? null : await gitFound(repoDir, ['merge-base', head, ...landed]);
  const base = left ?? (await git(repoDir, ['hash-object', '-t', 'tree', '--stdin']));
  return gitFields(repoDir, ['diff', '--name-only', '--no-renames', '-z', base, head]);
}

/** The task's usual name, unless a branch of the person's takes the place of its first part. */
export async function freeBranchName(repoDir: string, taskId: string): Promise<string> {
  const name = defaultTaskBranch(taskId);
  const [group = ''] = name.split('/', 1);
  return (await branchesOf(repoDir)).includes(group) ? name.replace('/', '-') : name;
}

async function branchesOf(repoDir: string): Promise<readonly string[]> {
  const names = await git(repoDir, ['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads']);
  return names === '' ? [] : names.split('\n');
}
