import { isFullCommitId } from '../commitId.ts';
import { ForgeMergeUnconfirmed } from '../failures.ts';
import type { PutInResult } from '../forge.ts';
import { acceptMerge, type MergeOrder, sendMerge } from '../sendMerge.ts';
import { type GitLabClient, MERGE_REQUEST_MAX_BYTES } from './gitlabClient.ts';
import { type GitLabMergeRequest, mergedAs, mergeRequestSchema } from './gitlabRecords.ts';

/** GitLab's answer when a merge request isn't open. */
const NOT_OPEN = 405;

/**
 * Merges a merge request, whose path in the API is given. GitLab refuses a branch that moved past the approved version,
 * and squashes exactly when it is told to.
 */
export async function mergeAtGitLab(
  client: GitLabClient,
  { place, path }: { readonly place: string; readonly path: string },
  { change, head, way, lastCheck }: MergeOrder,
): Promise<PutInResult> {
  const unconfirmed = (cause?: unknown) => {
    const words = `${place} was asked to merge !${change.number} and has not said that it did`;
    return new ForgeMergeUnconfirmed(words, undefined, { cause });
  };
  const squash = way === 'squash';
  const message = [change.title, change.squashMessage].filter(Boolean).join('\n\n');
  const body = { sha: head, squash, ...(squash && { squash_commit_message: message }) };
  const request = { method: 'PUT', path: `${path}/merge`, body, maxBytes: MERGE_REQUEST_MAX_BYTES };
  const answer = await sendMerge(client, request, lastCheck, unconfirmed);
  if (answer.status === NOT_OPEN) {
    const now = await client.mergeRequest({ path }).catch(() => undefined);
    // It was merged before it was asked for: perhaps another version than the approved one.
    if (now?.state === 'merged') {
      return { sha: mergedAs(now), ...(now.sha !== head && { mergedHead: now.sha }) };
    }
  }
  acceptMerge(client, request, answer, unconfirmed);
  const merged = mergedIn(answer.text);
  if (merged?.iid !== change.number || merged.state !== 'merged') throw unconfirmed();
  const sha = mergedAs(merged);
  if (!isFullCommitId(sha)) throw unconfirmed();
  return { sha };
}

function mergedIn(text: string): GitLabMergeRequest | undefined {
  try {
    return mergeRequestSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}
