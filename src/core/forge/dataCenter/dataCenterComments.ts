import { z } from 'zod';
import { ForgeError } from '../failures.ts';
import type { AuthorStanding, ForgeComment, PullComment } from '../forge.ts';
import { readList } from '../readList.ts';
import type { DataCenterClient } from './dataCenterClient.ts';
import { API, type ProjectKey, pathOf } from './dataCenterRecords.ts';

const commentSchema = z.object({
  id: z.number(),
  text: z.string(),
  author: z.object({ name: z.string() }),
  /** The answers to it. */
  get comments() {
    return z.array(commentSchema).optional();
  },
});
type Comment = z.infer<typeof commentSchema>;

/** Of all that happened on a pull request, a comment's beginning; a later edit of it is another activity. */
const activitySchema = z.object({
  action: z.string(),
  commentAction: z.string().optional(),
  comment: commentSchema.optional(),
  /** Where a comment on a file stands. */
  commentAnchor: z.object({ path: z.string().optional() }).optional(),
});
const grantSchema = z.object({ user: z.object({ name: z.string() }), permission: z.string() });

/** The person's own comments on a pull request that open with a marker, oldest first. */
export async function readOwnComments(
  client: DataCenterClient,
  project: ProjectKey,
  number: number,
  viewer: string,
  marker: string,
): Promise<readonly ForgeComment[]> {
  const said = await readSaid(client, project, number);
  return said.flatMap(({ comment: { id, text, author } }) =>
    author.name.toLowerCase() === viewer.toLowerCase() && text.startsWith(marker) ? [{ id, body: text }] : [],
  );
}

/** Everything that was said on a pull request, with what each author may do in the project. */
export async function readPullComments(
  client: DataCenterClient,
  project: ProjectKey,
  number: number,
): Promise<readonly PullComment[]> {
  const said = await readSaid(client, project, number);
  const standings = new Map<string, AuthorStanding>();
  for (const { comment } of said) {
    const { name } = comment.author;
    if (!standings.has(name)) standings.set(name, await readStanding(client, project, name));
  }
  return said.map(({ comment: { id, text: body, author }, path }) => ({
    ...{ kind: path === undefined ? 'comment' : 'review-comment', id, body, login: author.name },
    standing: standings.get(author.name) ?? 'unknown',
    ...(path !== undefined && { path }),
  }));
}

interface Said {
  readonly comment: Comment;
  readonly path: string | undefined;
}

async function readSaid(
  client: DataCenterClient,
  project: ProjectKey,
  number: number,
): Promise<readonly Said[]> {
  const path = `${pathOf(project)}/pull-requests/${number}/activities`;
  const { items } = await readList(client, path, activitySchema, { pages: Number.POSITIVE_INFINITY });
  const said = items.flatMap(({ action, commentAction, comment, commentAnchor }) =>
    action === 'COMMENTED' && commentAction === 'ADDED' && comment
      ? withAnswers(comment).map((each) => ({ comment: each, path: commentAnchor?.path }))
      : [],
  );
  // An answer is an activity too, and stands below what it answers as well.
  const once = new Map(said.map((each) => [each.comment.id, each]));
  return [...once.values()].toSorted((a, b) => a.comment.id - b.comment.id);
}

function withAnswers(comment: Comment): readonly Comment[] {
  return [comment, ...(comment.comments ?? []).flatMap(withAnswers)];
}

/** What somebody was given in the repository, or in the whole project that it belongs to. */
async function readStanding(
  client: DataCenterClient,
  project: ProjectKey,
  name: string,
): Promise<AuthorStanding> {
  const filter = new URLSearchParams({ filter: name });
  const places = [pathOf(project), `${API}/projects/${encodeURIComponent(project.key)}`];
  try {
    const lists = await Promise.all(
      places.map((place) => readList(client, `${place}/permissions/users?${filter}`, grantSchema)),
    );
    const given = lists
      .flatMap(({ items }) => items)
      .filter(({ user }) => user.name === name)
      .map(({ permission }) => permission.replace(/^(?:REPO|PROJECT)_/, '').toLowerCase());
    return (['admin', 'write', 'read'] as const).find((standing) => given.includes(standing)) ?? 'none';
  } catch (error) {
    if (error instanceof ForgeError && error.failure === 'permission') return 'unknown';
    throw error;
  }
}
