import { gitAsApp, WITHOUT_HOOKS } from '../git/appGit.ts';
import { defaultBranchOf } from '../git/defaultBranch.ts';
import { commitAt, git } from '../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../git/naming.ts';
import { keptRefFor, keptRefsFor } from './workspace.ts';

export interface WorkToSave {
  readonly taskId: string;
  readonly repoDir: string;
  /** The commits that hold the task's work; the first one is what the copy stands at. */
  readonly heads: readonly string[];
  /** What the copy holds beyond its commit. */
  readonly tree: string | undefined;
}

/**
 * Saves what a task has beyond the project's main branch under its kept reference, as one commit on top of the rest.
 * False when there is nothing to save.
 */
export async function saveWork(work: WorkToSave, rule: NamingRule | null): Promise<boolean> {
  const { taskId, repoDir, heads, tree } = work;
  if (tree === undefined && (await unlandedCommits(repoDir, heads)) === 0) return false;
  const before = await commitAt(repoDir, keptRefFor(taskId));
  // What was kept of the task earlier stays beneath.
  const tips = await tipsOf(repoDir, before === null ? heads : [...heads, before]);
  const kept = await joined(repoDir, tips, tree, namedSubject(`keep the work of task ${taskId}`, rule));
  if (kept !== before) {
    await git(repoDir, [...WITHOUT_HOOKS, 'update-ref', keptRefFor(taskId), kept, before ?? '']);
  }
  return true;
}

/** The commit that keeps a task's work, under the current name or that of the earlier edition. */
export async function keptHead(repoDir: string, taskId: string): Promise<string | null> {
  for (const ref of keptRefsFor(taskId)) {
    const kept = await commitAt(repoDir, ref);
    if (kept !== null) return kept;
  }
  return null;
}

/** How many commits beneath these heads aren't on the project's main branch, be it the person's or the origin's. */
export async function unlandedCommits(repoDir: string, heads: readonly string[]): Promise<number> {
  if (heads.length === 0) return 0;
  const { local, fetched } = await defaultBranchOf(repoDir);
  const landed = [local, fetched].flatMap((head) => (head === null ? [] : [`^${head}`]));
  return Number(await git(repoDir, ['rev-list', '--count', ...heads, ...landed]));
}

/** Those of the commits that none of the others contains, in the order given. */
async function tipsOf(repoDir: string, commits: readonly string[]): Promise<readonly string[]> {
  const different = [...new Set(commits)];
  if (different.length < 2) return different;
  const tips = (await git(repoDir, ['merge-base', '--independent', ...different])).split('\n');
  return different.filter((commit) => tips.includes(commit));
}

/** One commit that has them all beneath it and holds the tree; a single one that does so already is taken as it is. */
async function joined(
  repoDir: string,
  tips: readonly string[],
  tree: string | undefined,
  subject: string,
): Promise<string> {
  const [first] = tips;
  const ofFirst = first === undefined ? undefined : await git(repoDir, ['rev-parse', `${first}^{tree}`]);
  if (first !== undefined && tips.length === 1 && (tree === undefined || tree === ofFirst)) return first;
  const parents = tips.flatMap((tip) => ['-p', tip]);
  return gitAsApp(repoDir, ['commit-tree', tree ?? ofFirst ?? '', ...parents, '-m', subject]);
}
