import { gitAsApp, WITHOUT_HOOKS } from '../../git/appGit.ts';
import { gitAnswer, gitFound, gitSays } from '../../git/gitProcess.ts';
import type { AttributesFolder } from './attributesFolder.ts';

/** Git's answer to an option that it doesn't know. */
const USAGE = 129;
const OLD_GIT = 'Git 2.38 or newer is needed on this computer to combine approved changes.';

/** The part of a version's history that is written: what stands between the two. */
export interface OwnDifference {
  readonly from: string;
  readonly head: string;
  /** It begins where the version's branch left the default branch, which git finds by itself. */
  readonly isWhole?: boolean;
}

/**
 * The files that come of putting a difference on top of a version, or nothing where the two don't combine. Nothing is
 * checked out, and no branch changes.
 */
export async function mergeOnto(
  folder: AttributesFolder,
  onto: string,
  { from, head, isWhole = false }: OwnDifference,
): Promise<string | undefined> {
  const { dir, env } = folder;
  const isNatural = isWhole || (await mergeBase(folder, onto, head)) === from;
  // Git takes the newest version that both share. Where the difference begins elsewhere, the two get one of their own.
  const [ours, theirs] = isNatural ? [onto, head] : await besideEachOther(folder, from, [onto, head]);
  const merge = ['merge-tree', '--write-tree', '--no-messages', '--name-only', ours, theirs];
  const { code, stdout, stderr } = await gitAnswer(dir, [...WITHOUT_HOOKS, ...merge], { env });
  if (code === 0) return stdout.trim();
  if (code === 1) return undefined;
  throw new Error(code === USAGE ? OLD_GIT : stderr.trim() || `git merge-tree ended with ${code}`);
}

/** Commits with the files of both versions, each right on top of the third. */
async function besideEachOther(
  folder: AttributesFolder,
  from: string,
  versions: readonly [string, string],
): Promise<readonly [string, string]> {
  const base = await writeCommit(folder, `${from}^{tree}`, undefined, 'base', 0);
  const [ours, theirs] = versions;
  return [
    await writeCommit(folder, `${ours}^{tree}`, base, 'ours', 0),
    await writeCommit(folder, `${theirs}^{tree}`, base, 'theirs', 0),
  ];
}

/** Writes a commit in the app's name. The same files, words and time always give the same one. */
export function writeCommit(
  { dir, env }: AttributesFolder,
  tree: string,
  parent: string | undefined,
  message: string,
  at: number,
): Promise<string> {
  const date = `@${Math.floor(at / 1_000)} +0000`;
  return gitAsApp(dir, ['commit-tree', tree, ...(parent === undefined ? [] : ['-p', parent]), '-F', '-'], {
    env: { ...env, GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date },
    input: message,
  });
}

/** The newest version that both share; null where they share none. */
export function mergeBase(
  { dir, env }: AttributesFolder,
  one: string,
  other: string,
): Promise<string | null> {
  return gitFound(dir, ['merge-base', one, other], { env });
}

export function isIn({ dir, env }: AttributesFolder, commit: string, line: string): Promise<boolean> {
  return gitSays(dir, ['merge-base', '--is-ancestor', commit, line], { env });
}
