import { gitAsApp, WITHOUT_HOOKS } from '../git/appGit.ts';
import { defaultBranchOf } from '../git/defaultBranch.ts';
import { commitAt, git, gitAnswer, gitFound, gitSays } from '../git/gitProcess.ts';
import { type NamingRule, namedSubject, nameFor } from '../git/naming.ts';
import type { LandResult, TaskCopy } from './workspace.ts';

/** What git answers when it doesn't know an option. */
const USAGE = 129;

/**
 * Brings a task's branch into the default branch that the project's folder has checked out. Two lines of work are
 * joined beside the folder, which only ever moves forward: a conflict leaves nothing in it.
 */
export async function landBranch(
  { repoDir, branch }: Pick<TaskCopy, 'repoDir' | 'branch'>,
  rule: NamingRule | null,
  subject?: string,
): Promise<LandResult> {
  const { name } = await defaultBranchOf(repoDir);
  if ((await gitFound(repoDir, ['symbolic-ref', '--quiet', '--short', 'HEAD'])) !== name) {
    throw new Error(
      `${repoDir} has another branch than ${name} checked out, so nothing can be merged there.`,
    );
  }
  const edits = ['status', '--porcelain', '--untracked-files=no'];
  if ((await git(repoDir, [...WITHOUT_HOOKS, ...edits])) !== '') {
    throw new Error(`${repoDir} has uncommitted changes. Commit them or put them aside first.`);
  }
  const head = await commitAt(repoDir, `refs/heads/${branch}`);
  if (head === null) throw new Error(`${repoDir} has no branch ${branch}.`);
  const isIn = (commit: string, line: string) =>
    gitSays(repoDir, ['merge-base', '--is-ancestor', commit, line]);
  if (await isIn(head, 'HEAD')) return { mode: 'fast-forward', into: name };
  const forward = subject === undefined && (await isIn('HEAD', head));
  // The work may have been named before the rule of now.
  const message = subject === undefined ? namedSubject(`merge ${branch}`, rule) : nameFor(subject, rule);
  const target = forward ? head : await mergeCommit(repoDir, branch, head, message);
  await git(repoDir, [...WITHOUT_HOOKS, 'merge', '--quiet', '--ff-only', '--no-verify-signatures', target]);
  return { mode: forward ? 'fast-forward' : 'merge', into: name };
}

/** A reason that fits a card, from the message of a failure of git's; empty where git gives none. */
export function firstGitError(message: string): string {
  const lines = message.split('\n').map((line) => line.trim());
  return lines.find((line) => line.startsWith('CONFLICT') || line.startsWith('error:')) ?? '';
}

async function mergeCommit(repoDir: string, branch: string, head: string, subject: string): Promise<string> {
  const merge = ['merge-tree', '--write-tree', '--messages', '--name-only', 'HEAD', head];
  const { code, stdout, stderr } = await gitAnswer(repoDir, merge);
  // Git 2.38 was the first that merges without a checkout.
  if (code === USAGE) throw new Error('Git 2.38 or newer is needed to merge work that has moved apart.');
  const [tree = '', ...conflicts] = stdout.split('\n');
  if (code !== 0) {
    const words = conflicts.filter((line) => line.startsWith('CONFLICT')).join('\n') || stderr;
    throw new Error(`${branch} can't be merged into the project as it is now.\n${words}`.trimEnd());
  }
  return gitAsApp(repoDir, ['commit-tree', tree, '-p', 'HEAD', '-p', head, '-m', subject]);
}
