/*
 * Answers requests in the form of Bitbucket Cloud's REST API, out of a table from method and path
 * to handler. Handlers for a project or pull request are wrapped by ofProject or ofPull, which
 * look it up and answer 404 when it is absent or the login may not see it. A handler changes the
 * project or pull request in place and builds its answer afterwards, so the caller reads the new
 * state. Lists go through page, which filters them by the caller's question before cutting out one
 * page.
 */
import { type Answer, created, ok } from '../hosts/answer.ts';
import type { MergeMethod } from '../hosts/hostedRepository.ts';
import type { Asked as AnyAsked, HostServer, Routes } from '../hosts/keyedHost.ts';
import { accountAnswer, projectAnswer, pullAnswer, workspaceAnswer } from './cloudAnswers.ts';
import type { HostedProject, HostedPull } from './hostedProject.ts';

/** The fields that requests here can carry. */
interface Sent {
  readonly content?: { readonly raw: string };
  readonly description?: string;
  readonly destination?: { readonly branch: { readonly name: string } };
  readonly draft?: boolean;
  readonly merge_strategy?: string;
  readonly message?: string;
  readonly source?: {
    readonly branch: { readonly name: string };
    readonly repository?: { readonly full_name: string };
  };
  readonly title?: string;
  readonly workspace?: { readonly slug: string };
}

export interface Cloud extends HostServer<HostedProject> {
  /** What spans workspaces moved to its new addresses. */
  readonly hasMovedLists: boolean;
}

type Asked = AnyAsked<Cloud, Sent>;

/**
 * What a handler gets from ofProject: the project was found and the login has some permission on
 * it, so handlers check neither again.
 */
interface AskedOfProject extends Asked {
  readonly project: HostedProject;
}

interface AskedOfPull extends AskedOfProject {
  readonly pull: HostedPull;
}

type Route = (asked: Asked) => Answer;

/**
 * Several of Cloud's names share one method. The name itself is still what project.merge compares
 * with the strategies that the project allows.
 */
const METHODS: Readonly<Record<string, MergeMethod>> = {
  squash: 'squash',
  merge_commit: 'merge',
  rebase_merge: 'rebase',
  squash_fast_forward: 'squash',
  rebase_fast_forward: 'rebase',
  fast_forward: 'rebase',
};

const P = '/repositories/{workspace}/{slug}';

/**
 * The lists across workspaces stand here under an old and a new address, and hasMovedLists picks
 * which one works. Before the move the new address answers 404; after it the old one answers 410.
 * A handler reads the parts in braces from named, as text.
 */
export const CLOUD_ROUTES: Routes<Cloud, Sent> = {
  'GET /user': ({ login }) => ok(accountAnswer(login)),
  'GET /user/permissions/workspaces': (asked) => (asked.server.hasMovedLists ? gone() : workspaces(asked)),
  'GET /user/workspaces': (asked) => (asked.server.hasMovedLists ? workspaces(asked) : missing()),
  'GET /user/permissions/repositories': (asked) => (asked.server.hasMovedLists ? gone() : permissions(asked)),
  'GET /user/workspaces/{workspace}/permissions/repositories': (asked) =>
    asked.server.hasMovedLists ? permissions(asked) : missing(),
  'GET /repositories/{workspace}': (asked) =>
    page(
      asked,
      asked.server.all
        .filter(({ owner }) => owner === asked.named.workspace)
        .filter((project) => project.owner === asked.login || project.members.has(asked.login))
        .map(projectAnswer),
    ),
  [`GET ${P}`]: ofProject(({ project }) => ok(projectAnswer(project))),
  [`GET ${P}/forks`]: ofProject((asked) => {
    // Compares by identity with the direct parent, so a fork of a fork is listed under the fork it
    // was made from, not here.
    const forks = asked.server.all.filter(({ parent }) => parent === asked.project);
    const isAsked = (fork: HostedProject) =>
      asked.query.get('role') !== 'admin' || fork.permissionOf(asked.login) === 'admin';
    return page(asked, forks.filter(isAsked).map(projectAnswer));
  }),
  [`POST ${P}/forks`]: ofProject(({ server, project, sent }) => {
    // The fork keeps the project's name under the workspace that was sent: "ann" and a project
    // "web" give "ann/web". A name that is taken is refused before anything is made.
    const fullName = `${sent.workspace?.slug}/${project.name}`;
    if (server.all.some((other) => other.fullName === fullName)) {
      return refused(400, 'Repository with this Slug and Owner already exists.');
    }
    return created(projectAnswer(server.make(fullName, { private: project.isPrivate }, project)));
  }),
  [`GET ${P}/refs/branches/{branch}`]: ofProject(({ project, named }) => {
    // The tip also tells whether the branch exists: undefined becomes a 404. The strategies are
    // the project's, so they are the same for whichever branch is asked for.
    const hash = project.tip(named.branch ?? '');
    const { strategies } = project;
    return hash === undefined
      ? missing()
      : ok({ type: 'branch', name: named.branch, target: { hash }, merge_strategies: strategies });
  }),
  [`GET ${P}/commit/{commit}`]: ofProject(({ project, named }) => {
    const hash = project.commitAt(named.commit ?? '');
    return hash === undefined ? missing() : ok({ type: 'commit', hash });
  }),
  [`GET ${P}/commit/{commit}/statuses`]: ofProject((asked) =>
    page(
      asked,
      (asked.project.builds.get(asked.named.commit ?? '') ?? []).map((build) => ({
        type: 'build',
        name: build.key,
        ...build,
        url: `https://ci.test/${build.key}`,
      })),
    ),
  ),
  [`GET ${P}/diffstat/{spec}`]: ofProject((asked) => {
    const files = asked.project.changedFiles(asked.named.spec ?? '');
    // A side without a path becomes null, as for the old side of an added file or the new side of
    // a deleted one.
    const fileAt = (path: string | undefined) => (path === undefined ? null : { path });
    return page(
      asked,
      files.map(({ before, after }) => ({ old: fileAt(before), new: fileAt(after) })),
    );
  }),
  [`POST ${P}/downloads`]: ofProject(({ project, bytes }) => {
    // Latin-1 turns each byte into one character, so even a binary upload can be searched as text
    // without a decoding error.
    const [, name = ''] = /name="files"; filename="([^"]*)"/.exec(bytes.toString('latin1')) ?? [];
    // The content starts after the first blank line, whose four bytes are skipped, and ends before
    // the last line break that is followed by two dashes, where the closing boundary begins. This
    // fits a body with a single part. The subarray is a view of the request's bytes, not a copy.
    const content = bytes.subarray(bytes.indexOf('\r\n\r\n') + 4, bytes.lastIndexOf('\r\n--'));
    project.downloads.set(name, content);
    return created(undefined);
  }),
  [`GET ${P}/pipelines`]: ofProject((asked) =>
    page(
      asked,
      asked.project.pipelines.map(({ number, result }) => ({
        type: 'pipeline',
        build_number: number,
        state: result ? { name: 'COMPLETED', result: { name: result } } : { name: 'IN_PROGRESS' },
      })),
    ),
  ),
  [`POST ${P}/pipelines/`]: ofProject(({ server, project }) => {
    const number = server.nextId();
    // Goes to the front because the list is kept newest first. Without a result it is listed as
    // IN_PROGRESS.
    project.pipelines.unshift({ number });
    return created({ type: 'pipeline', build_number: number });
  }),
  [`GET ${P}/pullrequests`]: ofProject((asked) =>
    page(
      asked,
      asked.project.pulls.toReversed().map((pull) => pullAnswer(asked.project, pull)),
    ),
  ),
  [`POST ${P}/pullrequests`]: ofProject(openPull),
  [`GET ${P}/pullrequests/{id}`]: ofPull(({ project, pull }) => ok(pullAnswer(project, pull))),
  [`PUT ${P}/pullrequests/{id}`]: ofPull(({ project, pull, sent }) => {
    if (pull.state === 'closed') return refused(400, 'Only open pull requests can be mutated.');
    // Fields that weren't sent stay as they are. The comparison is with undefined, not for truth,
    // so that an empty description or a draft of false still takes effect.
    if (sent.title !== undefined) pull.title = sent.title;
    if (sent.description !== undefined) pull.body = sent.description;
    if (sent.draft !== undefined) pull.draft = sent.draft;
    return ok(pullAnswer(project, pull));
  }),
  [`POST ${P}/pullrequests/{id}/decline`]: ofPull(({ project, pull }) => {
    pull.state = 'closed';
    return ok(pullAnswer(project, pull));
  }),
  [`POST ${P}/pullrequests/{id}/merge`]: ofPull(({ project, pull, login, sent }) => {
    // Seeing the project is enough to get this far, but merging needs the right to push.
    if (!project.mayPush(login))
      return refused(403, 'Your credentials lack one or more required privileges.');
    // With a queue nothing is merged here: the pull request is marked and the caller gets a 202
    // with the address to ask for progress. The checks in project.merge, such as the one for
    // conflicts, aren't reached on this way.
    if (project.hasQueue) {
      pull.queued = true;
      const location = `https://api.bitbucket.org/2.0/repositories/${project.fullName}/pullrequests/${pull.number}/merge/task-status/t1`;
      return { status: 202, headers: { location } };
    }
    const { merge_strategy: strategy = 'merge_commit', message = '' } = sent;
    // The fallback matters just for a name that the project allows and METHODS lacks. Any other
    // unknown name is refused inside project.merge before the method is used.
    const refusal = project.merge(pull, strategy, METHODS[strategy] ?? 'merge', message);
    return refusal === undefined ? ok(pullAnswer(project, pull)) : refused(400, refusal);
  }),
  [`GET ${P}/pullrequests/{id}/merge/task-status/{task}`]: ofPull(({ pull }) =>
    ok({ task_status: 'PENDING', ...(pull.queued && { queued_pullrequest: { status: 'QUEUED' } }) }),
  ),
  [`GET ${P}/pullrequests/{id}/mergeability/checks`]: ofPull((asked) => {
    // There is one check, still sent as a page, since callers expect a list here.
    const status = asked.project.mergesCleanly(asked.pull) ? 'PASSED' : 'FAILED';
    return page(asked, [{ type: 'git_mergeability_check', status, reason: null }]);
  }),
  [`POST ${P}/pullrequests/{id}/comments`]: ofPull(({ server, pull, login, sent }) => {
    const comment = { id: server.nextId(), login, body: sent.content?.raw ?? '' };
    pull.comments.push(comment);
    return created({ id: comment.id, content: { raw: comment.body } });
  }),
  [`PUT ${P}/pullrequests/{id}/comments/{comment}`]: ofPull(({ pull, named, sent }) => {
    // The id in the path is text and the stored one a number, so they are compared as text.
    const comment = pull.comments.find(({ id }) => String(id) === named.comment);
    if (comment === undefined) return missing();
    comment.body = sent.content?.raw ?? '';
    return ok({ id: comment.id, content: { raw: comment.body } });
  }),
};

export function refused(status: number, message: string): Answer {
  return { status, body: { type: 'error', error: { message } } };
}

export function missing(): Answer {
  return refused(404, 'Resource not found');
}

function gone(): Answer {
  return refused(410, 'This API has been removed.');
}

/** One page of what the question leaves of a list, which says itself where the next one is. */
function page({ query, url }: Asked, items: readonly object[]): Answer {
  // Filtering comes before cutting, so that size and the page borders count what matches and not
  // the whole list.
  const found = items.filter((item) => fits(item, query.get('q') ?? ''));
  const length = Number(query.get('pagelen') ?? 10);
  if (length > 100) return refused(400, 'Invalid pagelen');
  const number = Number(query.get('page') ?? 1);
  // Starts from the request's own address, so that q, pagelen and the other parameters carry over
  // to the next page.
  const next = new URL(url);
  next.searchParams.set('page', String(number + 1));
  // Pages count from 1. With 25 matches and a pagelen of 10, page 3 holds items 20 to 24 and has
  // no next, as 25 isn't above 30; page 2 has one, as 25 is above 20.
  return ok({
    values: found.slice((number - 1) * length, number * length),
    pagelen: length,
    size: found.length,
    page: number,
    ...(found.length > number * length && { next: next.href }),
  });
}

/** Bitbucket's own language for questions, as far as fields that equal a text. */
function fits(item: object, q: string): boolean {
  // Each term found must hold, so source.branch.name="fix" AND state="OPEN" needs both. Words
  // between terms are passed over, and a question without such a term lets every item through.
  return [...q.matchAll(/([\w.]+)=("(?:[^"\\]|\\.)*")/g)].every(([, path = '', text = '']) => {
    // Follows the dots one step at a time. Object() turns a missing or null step into an empty
    // object, so a path that leads nowhere ends in undefined instead of throwing.
    const value = path.split('.').reduce<unknown>((within, name) => Reflect.get(Object(within), name), item);
    // The text still has its quotes and escapes, and JSON.parse takes them off. The comparison is
    // strict, so a number never equals a quoted text.
    return value === JSON.parse(text);
  });
}

/**
 * The old and the new address share this list but not its form: after the move an entry says
 * whether the login is administrator, before it an entry names a permission.
 */
function workspaces(asked: Asked): Answer {
  const { server, login } = asked;
  const ofOthers = server.all.filter(({ members }) => members.has(login)).map(({ owner }) => owner);
  // The login's own workspace comes first, even without projects. The Set drops repeats: if ann is
  // a member of two projects of shop, the result is ann, shop.
  const slugs = [...new Set([login, ...ofOthers])];
  return page(
    asked,
    slugs.map((slug) => ({
      ...(server.hasMovedLists
        ? { administrator: slug === login }
        : { permission: slug === login ? 'owner' : 'member' }),
      workspace: workspaceAnswer(slug),
    })),
  );
}

/** Those that the person was given, not those that everybody has. */
function permissions(asked: Asked): Answer {
  const given = asked.server.all.filter(
    ({ owner, members }) => owner === asked.login || members.has(asked.login),
  );
  return page(
    asked,
    given.map((project) => ({
      permission: project.permissionOf(asked.login),
      repository: projectAnswer(project),
    })),
  );
}

/** A project by its workspace and slug; one that the sign-in may not see isn't there for it. */
function ofProject(answer: (asked: AskedOfProject) => Answer): Route {
  return (asked) => {
    // Both sides are put in lower case, so Shop/Web finds shop/web.
    const fullName = `${asked.named.workspace}/${asked.named.slug}`.toLowerCase();
    const project = asked.server.all.find((one) => one.fullName.toLowerCase() === fullName);
    return project?.permissionOf(asked.login) ? answer({ ...asked, project }) : missing();
  };
}

/**
 * Builds on ofProject, so a pull request of a hidden project gets the same 404 as one that doesn't
 * exist. The handler receives it already refreshed.
 */
function ofPull(answer: (asked: AskedOfPull) => Answer): Route {
  return ofProject((asked) => {
    const pull = asked.project.pulls.find(({ number }) => String(number) === asked.named.id);
    return pull ? answer({ ...asked, pull: asked.project.refresh(pull) }) : missing();
  });
}

function openPull({ server, project, login, sent }: AskedOfProject): Answer {
  const { title = '', description: body = '', draft = false, source, destination } = sent;
  const named = source?.repository?.full_name;
  // Without a source repository the branch is taken from the project itself; a fork has to be
  // named by its full name.
  const from = named === undefined ? project : server.all.find(({ fullName }) => fullName === named);
  const branch = source?.branch.name ?? '';
  // The right to push is needed on the source, not on the project that receives the pull request.
  // An unknown source gets this same 403, and the check comes before the one for the branch.
  if (!from?.mayPush(login)) return refused(403, 'You do not have write access to the source repository.');
  if (from.tip(branch) === undefined) return refused(400, 'source: branch not found');
  const base = destination?.branch.name ?? project.defaultBranch;
  return created(pullAnswer(project, project.open({ login, from, branch, base, title, body, draft })));
}
