/*
 * Recognises a GraphQL question by a telltale word in its text, without parsing it, and answers
 * from the projects held in memory. Marking a pull as ready searches the pulls of all projects by
 * node id; the other questions first find a repository by owner and name and need a permission on
 * it. Failures have status 200 too, since GraphQL reports them in the body.
 */
import type { Answer } from '../hosts/answer.ts';
import type { HostedProject } from './hostedProject.ts';

interface Sent {
  readonly query?: string;
  readonly variables?: Readonly<Record<string, unknown>>;
}

/** Answers the few questions that only GitHub's GraphQL takes. */
export function answerGraphql(projects: readonly HostedProject[], login: string, sent: Sent): Answer {
  const { query = '', variables = {} } = sent;
  const pulls = projects.flatMap((project) => project.pulls.map((pull) => ({ project, pull })));
  if (query.includes('markPullRequestReadyForReview')) {
    // Has to match the `node_id` that `pullAnswer` gives out: pull 12 of project 3 is `PR_3_12`.
    const found = pulls.find(({ project, pull }) => `PR_${project.id}_${pull.number}` === variables.id);
    if (found === undefined) return notFound('PullRequest');
    // Changes the pull itself, so later REST answers no longer call it a draft.
    found.pull.draft = false;
    const { number, draft: isDraft } = found.pull;
    return data({ markPullRequestReadyForReview: { pullRequest: { number, isDraft } } });
  }
  const fullName = `${variables.owner}/${variables.name}`.toLowerCase();
  // Former names count too, so a renamed project is still found under its old one.
  const project = projects.find(({ fullName: name, formerNames }) =>
    [name, ...formerNames].some((one) => one.toLowerCase() === fullName),
  );
  if (!project?.permissionOf(login)) return notFound('Repository');
  if (query.includes('isInMergeQueue')) {
    const pull = project.pulls.find(({ number }) => number === variables.number);
    if (pull === undefined) return notFound('PullRequest');
    return data({ repository: { pullRequest: { isInMergeQueue: pull.queued === true } } });
  }
  if (query.includes('forks(')) {
    const own = projects.filter(({ parent, owner }) => parent === project && owner === login);
    return data({ repository: { forks: { nodes: own.map((fork) => ({ nameWithOwner: fork.fullName })) } } });
  }
  return { status: 200, body: { errors: [{ type: 'undefinedField', message: 'Unknown question' }] } };
}

function data(answer: unknown): Answer {
  return { status: 200, body: { data: answer } };
}

function notFound(what: string): Answer {
  const message = `Could not resolve to a ${what}.`;
  return { status: 200, body: { data: { repository: null }, errors: [{ type: 'NOT_FOUND', message }] } };
}
