/*
 * Answers requests in the form of Bitbucket Data Center's REST API, out of a table from method and
 * path to handler. The wrappers ofProject and ofPull find what the path names and answer 404 for
 * what the login may not see, before the handler runs. Editing, declining and merging a pull
 * request need the version that the caller last read; it is compared with project.versionOf before
 * anything changes, and a stale one gets a 409. The answer then carries the current version for
 * the next change.
 */
import { git } from '../gitRepos.ts';
import { type Answer, created, ok } from '../hosts/answer.ts';
import type { MergeMethod } from '../hosts/hostedRepository.ts';
import type { Asked as AnyAsked, HostServer, Routes } from '../hosts/keyedHost.ts';
import { keyOf, projectAnswer, pullAnswer } from './dataCenterAnswers.ts';
import type { HostedProject, HostedPull } from './hostedProject.ts';

/**
 * The id is a full ref such as refs/heads/fix; openPull strips the prefix to get the branch name.
 */
interface SentRef {
  readonly id: string;
  readonly repository: { readonly slug: string; readonly project: { readonly key: string } };
}

/** The fields that requests here can carry. */
interface Sent {
  readonly comment?: string;
  readonly description?: string;
  readonly draft?: boolean;
  readonly fromRef?: SentRef;
  readonly message?: string;
  readonly reviewers?: readonly { readonly user: { readonly name: string } }[];
  readonly strategyId?: string;
  readonly text?: string;
  readonly title?: string;
  readonly toRef?: SentRef;
  /**
   * Stands for the version of a pull request in some requests and of a comment in others.
   */
  readonly version?: number;
}

export interface Server extends HostServer<HostedProject> {
  readonly host: string;
}

type Asked = AnyAsked<Server, Sent>;

interface AskedOfProject extends Asked {
  readonly project: HostedProject;
}

interface AskedOfPull extends AskedOfProject {
  readonly pull: HostedPull;
}

type Route = (asked: Asked) => Answer;

/**
 * Strategies without an entry here, such as ff, are carried out as a plain merge if the project
 * allows them.
 */
const METHODS: Readonly<Record<string, MergeMethod>> = {
  squash: 'squash',
  'no-ff': 'merge',
  'rebase-no-ff': 'rebase',
};
/**
 * All of these are told in the settings, with enabled saying which ones the project allows.
 */
const STRATEGIES = ['no-ff', 'ff', 'squash', 'rebase-no-ff'];
/**
 * Maps an asked level to the permissions that satisfy it: REPO_WRITE accepts write and admin, but
 * not read.
 */
const LEVELS: Readonly<Record<string, readonly string[]>> = {
  REPO_READ: ['read', 'write', 'admin'],
  REPO_WRITE: ['write', 'admin'],
  REPO_ADMIN: ['admin'],
};

const API = '/rest/api/latest';
const P = `${API}/projects/{key}/repos/{slug}`;

export const DATA_CENTER_ROUTES: Routes<Server, Sent> = {
  [`GET ${API}/repos`]: (asked) => {
    const { server, login, query } = asked;
    const allowed = LEVELS[query.get('permission') ?? ''] ?? ['read'];
    // Looks at members and not at permissionOf, so a project that the login could merely see,
    // without being given it, isn't found.
    const found = server.all
      .filter((project) => allowed.includes(project.members.get(login) ?? ''))
      .filter((project) => [null, keyOf(project)].includes(query.get('projectkey')))
      .filter(({ name }) => name.includes(query.get('name') ?? ''));
    return page(
      asked,
      found.map((project) => projectAnswer(server.host, project)),
    );
  },
  [`GET ${P}`]: ofProject(({ server, project }) => ok(projectAnswer(server.host, project))),
  [`POST ${P}`]: ofProject(({ server, project, login }) => {
    // A fork goes to the personal project of the login: for ann and a project "web" it is
    // scm/~ann/web, with the key ~ANN. A second fork of the same name gets a 409.
    const fullName = `scm/~${login}/${project.name}`;
    if (server.all.some((other) => other.fullName === fullName)) {
      return refused(409, 'This repository URL is already taken.');
    }
    // The login is entered as an admin member because the list of repositories above goes by
    // membership.
    const made = { private: true, members: { [login]: 'admin' } } as const;
    return created(projectAnswer(server.host, server.make(fullName, made, project)));
  }),
  [`GET ${P}/forks`]: ofProject((asked) =>
    page(
      asked,
      asked.server.all
        .filter(({ parent }) => parent === asked.project)
        .map((fork) => projectAnswer(asked.server.host, fork)),
    ),
  ),
  [`GET ${P}/default-branch`]: ofProject(({ project: { defaultBranch: name } }) =>
    ok({ id: `refs/heads/${name}`, displayId: name, type: 'BRANCH' }),
  ),
  [`GET ${P}/branches`]: ofProject((asked) => {
    const { project, query } = asked;
    // Reads the branches from the bare repository itself, so pushed ones show up at once. Each
    // line is a name without refs/heads/, a space and the hash.
    const lines = git(
      project.dir,
      'for-each-ref',
      '--format=%(refname:lstrip=2) %(objectname)',
      'refs/heads',
    );
    const found = lines.split('\n').filter((line) => line.includes(query.get('filterText') ?? ''));
    return page(
      asked,
      found.map((line) => {
        // Git allows no space in a branch name, so the split gives exactly the name and the hash.
        const [name = '', latestCommit = ''] = line.split(' ');
        return { id: `refs/heads/${name}`, displayId: name, type: 'BRANCH', latestCommit };
      }),
    );
  }),
  [`GET ${P}/settings/pull-requests`]: ofProject(({ project }) =>
    ok({
      mergeConfig: {
        defaultStrategy: { id: 'no-ff' },
        strategies: STRATEGIES.map((id) => ({ id, enabled: project.strategies.includes(id) })),
      },
    }),
  ),
  [`GET ${P}/commits/{commit}/changes`]: ofProject((asked) => {
    const pathOf = (path: string) => ({ components: path.split('/') });
    // A deleted file has no path after, so its old path is told. The old path is added as srcPath
    // just for a rename: a.ts to b.ts has both, while an added or edited file has path alone.
    return page(
      asked,
      asked.project.changedFiles(asked.named.commit ?? '').map(({ before = '', after = before }) => ({
        path: pathOf(after),
        ...(before !== '' && before !== after && { srcPath: pathOf(before) }),
      })),
    );
  }),
  'GET /rest/build-status/latest/commits/{commit}': (asked) =>
    page(
      asked,
      asked.server.all
        .flatMap(({ builds }) => builds.get(asked.named.commit ?? '') ?? [])
        .map((build) => ({ name: build.key, ...build, url: `https://ci.test/${build.key}`, dateAdded: 1 })),
    ),
  [`GET ${P}/pull-requests`]: ofProject((asked) => {
    const { server, project, query } = asked;
    const isOutgoing = query.get('direction') === 'OUTGOING';
    // Searches all projects, since a pull request is kept by the project it goes to: outgoing ones
    // of a fork lie with its parent. The value of "at" is matched with the source branch for
    // outgoing ones and with the target otherwise. The state is filtered last, because OPEN,
    // MERGED and DECLINED exist only in the finished answer.
    const found = server.all
      .flatMap((to) => to.pulls.map((pull) => ({ to, pull })))
      .filter(({ to, pull }) => (isOutgoing ? pull.from : to) === project)
      .filter(({ pull }) =>
        [null, `refs/heads/${isOutgoing ? pull.branch : pull.base}`].includes(query.get('at')),
      )
      .map(({ to, pull }) => pullAnswer(server.host, to, pull))
      .filter(({ state }) => state === (query.get('state') ?? 'OPEN'));
    return page(asked, found);
  }),
  [`POST ${P}/pull-requests`]: ofProject(openPull),
  [`GET ${P}/pull-requests/{id}`]: ofPull(told),
  [`PUT ${P}/pull-requests/{id}`]: ofPull((asked) => {
    const { project, pull, sent } = asked;
    // Checked before any field is set. If the version is 3 and the title changes, the answer says
    // 4, and another edit that still names 3 is refused.
    if (sent.version !== project.versionOf(pull)) return outOfDate();
    if (sent.title !== undefined) pull.title = sent.title;
    // Whatever isn't told is taken away.
    pull.body = sent.description ?? '';
    // Reviewers are no part of what versionOf compares, so a change of them alone leaves the
    // version as it was.
    project.reviewers.set(
      pull.number,
      (sent.reviewers ?? []).map(({ user }) => user.name),
    );
    // Unlike the description and the reviewers, draft keeps its value when it isn't sent.
    if (sent.draft !== undefined) pull.draft = sent.draft;
    return told(asked);
  }),
  [`POST ${P}/pull-requests/{id}/decline`]: ofPull((asked) => {
    const { server, project, pull, login, sent, query } = asked;
    // The version may come in the query or in the body, and the query wins. With neither, Number
    // gives NaN, which equals nothing, so the request is refused as out of date.
    if (Number(query.get('version') ?? sent.version) !== project.versionOf(pull)) return outOfDate();
    pull.state = 'closed';
    if (sent.comment) pull.comments.push({ id: server.nextId(), login, body: sent.comment });
    return told(asked);
  }),
  [`GET ${P}/pull-requests/{id}/merge`]: ofPull(({ project, pull }) => {
    // A draft can't be merged even without conflicts. It then counts as CLEAN but has one veto, so
    // canMerge and conflicted are told apart.
    const conflicted = !project.mergesCleanly(pull);
    const outcome = conflicted ? 'CONFLICTED' : 'CLEAN';
    return ok({ canMerge: !conflicted && !pull.draft, conflicted, outcome, vetoes: pull.draft ? [{}] : [] });
  }),
  [`POST ${P}/pull-requests/{id}/merge`]: ofPull((asked) => {
    const { project, pull, login, sent, query } = asked;
    // Whoever may not merge is answered like somebody without a sign-in.
    if (!project.mayPush(login)) return refused(401, 'You are not permitted to access this resource');
    // Comes after the check of the right to push, so somebody without it gets the 401 even with a
    // stale version.
    if (Number(query.get('version') ?? sent.version) !== project.versionOf(pull)) return outOfDate();
    const strategy = sent.strategyId ?? 'no-ff';
    const refusal = project.merge(pull, strategy, METHODS[strategy] ?? 'merge', sent.message ?? '');
    return refusal === undefined ? told(asked) : refused(409, refusal);
  }),
  [`POST ${P}/pull-requests/{id}/comments`]: ofPull(({ server, pull, login, sent }) => {
    const comment = { id: server.nextId(), login, body: sent.text ?? '' };
    pull.comments.push(comment);
    return created({ id: comment.id, version: 0, text: comment.body });
  }),
  [`GET ${P}/pull-requests/{id}/comments/{comment}`]: ofPull(({ pull, named }) => {
    const comment = pull.comments.find(({ id }) => String(id) === named.comment);
    // A comment's version is the length of its text here, so "hello" has version 5 and no counter
    // is stored.
    return comment ? ok({ id: comment.id, version: comment.body.length, text: comment.body }) : missing();
  }),
  [`PUT ${P}/pull-requests/{id}/comments/{comment}`]: ofPull(({ pull, named, sent }) => {
    const comment = pull.comments.find(({ id }) => String(id) === named.comment);
    if (comment === undefined) return missing();
    // Has to run while the old text is still in place, since the version is worked out from it.
    if (sent.version !== comment.body.length) return outOfDate();
    comment.body = sent.text ?? '';
    return ok({ id: comment.id, version: comment.body.length, text: comment.body });
  }),
};

export function refused(status: number, message: string, exceptionName: string | null = null): Answer {
  return { status, body: { errors: [{ context: null, message, exceptionName }] } };
}

export function missing(): Answer {
  return refused(404, 'There is nothing here.');
}

/**
 * Names the exception so that a caller can tell this 409 from the others here, such as a merge
 * that was refused.
 */
function outOfDate(): Answer {
  const words = 'You are attempting to modify a pull request based on out-of-date information.';
  return refused(409, words, 'com.atlassian.bitbucket.pull.PullRequestOutOfDateException');
}

/**
 * Start counts items, not pages. With 30 items and a limit of 25, the first answer has 25 values
 * and nextPageStart 25; asking from 25 gives the last 5 and null. Size is the number of values in
 * this answer, not of the whole list.
 */
function page({ query }: Asked, items: readonly object[]): Answer {
  const limit = Number(query.get('limit') ?? 25);
  const start = Number(query.get('start') ?? 0);
  const values = items.slice(start, start + limit);
  const isLastPage = start + limit >= items.length;
  const nextPageStart = isLastPage ? null : start + limit;
  return ok({ size: values.length, limit, isLastPage, start, nextPageStart, values });
}

/**
 * Builds the answer after a change, so the version in it already includes that change.
 */
function told({ server, project, pull }: AskedOfPull): Answer {
  return ok(pullAnswer(server.host, project, pull));
}

/** A project by its key and slug; one that the sign-in may not see isn't there for it. */
function ofProject(answer: (asked: AskedOfProject) => Answer): Route {
  return (asked) => {
    const project = projectAt(asked.server, asked.named.key, asked.named.slug);
    // No project and no permission give the same 404, so the answer doesn't reveal that a hidden
    // project exists.
    return project?.permissionOf(asked.login) ? answer({ ...asked, project }) : missing();
  };
}

/**
 * Goes through ofProject first, then compares the number with the path as text, and hands the
 * handler a refreshed pull request.
 */
function ofPull(answer: (asked: AskedOfPull) => Answer): Route {
  return ofProject((asked) => {
    const pull = asked.project.pulls.find(({ number }) => String(number) === asked.named.id);
    return pull ? answer({ ...asked, pull: asked.project.refresh(pull) }) : missing();
  });
}

/**
 * The key is matched in upper case and the slug in lower case, so a project is found by its slug
 * only if its own name is in lower case.
 */
function projectAt({ all }: Server, key = '', slug = ''): HostedProject | undefined {
  return all.find((project) => keyOf(project) === key.toUpperCase() && project.name === slug.toLowerCase());
}

function openPull({ server, project, login, sent }: AskedOfProject): Answer {
  const { title = '', description: body = '', draft = false, fromRef, toRef } = sent;
  const { slug, project: home } = fromRef?.repository ?? {};
  const from = projectAt(server, home?.key, slug);
  const branch = fromRef?.id.replace('refs/heads/', '') ?? '';
  const base = toRef?.id.replace('refs/heads/', '') ?? '';
  // Being able to see the source is enough here, while merging later needs the right to push to
  // the target. An unknown source gets the same 404 as a hidden one.
  if (!from?.permissionOf(login)) return missing();
  if (from.tip(branch) === undefined) return refused(404, `The branch ${branch} does not exist.`);
  // The new pull request is told with version 0, since versionOf hasn't met it before.
  return created(
    pullAnswer(server.host, project, project.open({ login, from, branch, base, title, body, draft })),
  );
}
