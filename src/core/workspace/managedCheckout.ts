/*
 * Fast-forwards a checkout to its origin's default branch, or answers with the cause that prevents
 * it. Edits are looked for before the fetch, and the fetched commit is read after it. Files change
 * only in the merge at the end.
 */
import { WITHOUT_HOOKS } from '../git/appGit.ts';
import { type DefaultBranchFetch, defaultBranchOf } from '../git/defaultBranch.ts';
import { git, gitFound, gitSays } from '../git/gitProcess.ts';
import { newsOf } from './folderTree.ts';
import type { RefreshResult } from './workspace.ts';

/** Moves a checkout forward to its origin; one that holds anything of its own stays as it is. */
export async function refreshCheckout(
  checkout: string,
  fetch: (checkout: string) => Promise<DefaultBranchFetch>,
): Promise<RefreshResult> {
  if ((await newsOf(checkout)).length > 0) return { refreshed: false, cause: 'edited' };
  const answer = await fetch(checkout);
  if (answer.fetch === 'failed') return { refreshed: false, cause: 'fetch-failed', reason: answer.reason };
  const { name, fetched } = await defaultBranchOf(checkout);
  if (answer.fetch === 'no-origin' || fetched === null) return { refreshed: false, cause: 'no-origin' };
  const onDefault = (await gitFound(checkout, ['symbolic-ref', '--quiet', '--short', 'HEAD'])) === name;
  // A commit counts as its own ancestor, so a checkout that is up to date passes and the merge
  // changes nothing. Another branch gets the same cause as commits of one's own.
  if (!onDefault || !(await gitSays(checkout, ['merge-base', '--is-ancestor', 'HEAD', fetched]))) {
    return { refreshed: false, cause: 'own-commits' };
  }
  await git(checkout, [...WITHOUT_HOOKS, 'merge', '--quiet', '--ff-only', '--no-verify-signatures', fetched]);
  return { refreshed: true };
}
