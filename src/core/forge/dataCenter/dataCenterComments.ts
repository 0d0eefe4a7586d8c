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
const userSchema = z.object({ name: z.string() });
const repositorySchema = z.object({ id: z.number() });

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
  if (said.length === 0) return [];
  const { id: repositoryId } = await client.read({ path: pathOf(project) }, repositorySchema);
  const standings = new Map<string, AuthorStanding>();
  for (const { comment } of said) {
    const { name } = comment.author;
    if (!standings.has(name)) standings.set(name, await readStanding(client, repositoryId, name));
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

/** Whether somebody may write in the repository, whoever gave it to them: a group, the project or the server. */
async function readStanding(
  client: DataCenterClient,
  repositoryId: number,
  name: string,
): Promise<AuthorStanding> {
  const asked = new URLSearchParams({
    filter: name,
    'permission.1': 'REPO_WRITE',
    'permission.1.repositoryId': String(repositoryId),
  });
  try {
    const { items } = await readList(client, `${API}/users?${asked}`, userSchema, {
      pages: Number.POSITIVE_INFINITY,
    });
    return items.some((user) => user.name === name) ? 'write' : 'read';
  } catch (error) {
    if (error instanceof ForgeError && error.failure === 'permission') return 'unknown';
    throw error;
  }
}
