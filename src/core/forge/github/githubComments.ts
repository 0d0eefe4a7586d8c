/*
 * Reads what was said on a pull request: either one person's marked comments, or everything with
 * each author's standing. Both go through `readComments`, which gathers all pages of a list before
 * anything is picked from it. The full reading first collects three lists, then asks once for each
 * distinct login, and only then joins the two.
 */
import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import type { AuthorStanding, ForgeComment, PullComment } from '../forge.ts';
import type { GitHubClient } from './githubClient.ts';

/**
 * One schema serves issue comments, review comments and reviews, so what just one of them has is
 * optional here.
 */
const commentSchema = z.object({
  id: z.number(),
  body: z.string().nullish(),
  user: z.object({ login: z.string() }).nullish(),
  html_url: z.string().nullish(),
  /** The file that a review comment stands at. */
  path: z.string().nullish(),
  /** How a review ended. */
  state: z.string().nullish(),
  pull_request_review_id: z.number().nullish(),
});
const commentsSchema = z.array(commentSchema);
type Comment = z.infer<typeof commentSchema>;

const standingSchema = z.object({ permission: z.enum(['admin', 'write', 'read', 'none']) });

type Reader = Pick<GitHubClient, 'pages' | 'read'>;

/** The person's own comments on a change that open with a marker, oldest first. */
export async function readOwnComments(
  client: Reader,
  project: string,
  number: number,
  viewer: string,
  marker: string,
): Promise<readonly ForgeComment[]> {
  const comments = await readComments(client, `${project}/issues/${number}/comments`);
  // The marker must stand at the very start of the body; one that is quoted further down doesn't
  // count.
  return comments.flatMap(({ id, body, user }) =>
    user?.login.toLowerCase() === viewer.toLowerCase() && body?.startsWith(marker) ? [{ id, body }] : [],
  );
}

/** Everything that was said on a change, with what each author may do in the project. */
export async function readPullComments(
  client: Reader,
  project: string,
  number: number,
): Promise<readonly PullComment[]> {
  const places = [
    ['comment', `issues/${number}/comments`],
    ['review-comment', `pulls/${number}/comments`],
    ['review', `pulls/${number}/reviews`],
  ] as const;
  // The kind is kept beside each comment because the parsed comment doesn't say which list it came
  // from. The result follows the order of the lists, not the time of writing.
  const said: { readonly kind: PullComment['kind']; readonly comment: Comment }[] = [];
  for (const [kind, path] of places) {
    for (const comment of await readComments(client, `${project}/${path}`)) said.push({ kind, comment });
  }
  // Comments without a user add no login here; below they go under "ghost".
  const logins = new Set(said.flatMap(({ comment }) => comment.user?.login ?? []));
  const standings = new Map<string, AuthorStanding>();
  for (const login of logins) standings.set(login, await readStanding(client, project, login));
  return said.map(({ kind, comment: { id, body, user, path, state, pull_request_review_id: reviewId } }) => {
    const login = user?.login ?? 'ghost';
    return {
      ...{ kind, id, body: body ?? '', login, standing: standings.get(login) ?? 'none' },
      ...(path && { path }),
      ...(state && { state }),
      ...(reviewId && { reviewId }),
    };
  });
}

async function readComments(client: Reader, path: string): Promise<readonly Comment[]> {
  const comments: Comment[] = [];
  for await (const page of client.pages(path, commentsSchema, (items) => items)) comments.push(...page);
  return comments;
}

async function readStanding(client: Reader, project: string, login: string): Promise<AuthorStanding> {
  // A login can hold characters that a path can't take as they are, such as the brackets in an
  // app's "name[bot]".
  const path = `${project}/collaborators/${encodeURIComponent(login)}/permission`;
  try {
    return (await client.read({ path }, standingSchema)).permission;
  } catch (error) {
    if (error instanceof ForgeError && error.failure === 'permission') return 'unknown';
    // An app's own account is no collaborator.
    if (error instanceof ForgeError && error.failure === 'not-found') return 'none';
    // Any other failure ends the whole reading, so a passing fault is not mistaken for an author
    // without rights.
    throw error;
  }
}
