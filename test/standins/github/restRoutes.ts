/*
 * Answers GitHub's REST calls from a table keyed by method and path, using projects held in memory
 * and their git directories. Wrappers such as `ofProject`, `ofPull`, `ofRun` and `atCommit`
 * resolve the names in the path and give the 404 or 422 themselves, so a wrapped handler runs only
 * when its target was found and the login may see the project. Handlers then read or change the
 * model and pass it to the answer builders. Background merges leave their result in a map of this
 * module, where a later request fetches it by id.
 */
import { git } from '../gitRepos.ts';
import { type Answer, created, ok, page } from '../hosts/answer.ts';
import type { MergeMethod, NewProject } from '../hosts/hostedRepository.ts';
import type { HostedProject, HostedPull } from './hostedProject.ts';
import {
  artifactAnswer,
  type HostedJob,
  type HostedRun,
  jobAnswer,
  runAnswer,
  storedAt,
} from './hostedRuns.ts';
import {
  accountAnswer,
  checkRunAnswer,
  commentAnswer,
  projectAnswer,
  pullAnswer,
  statusAnswer,
  wholeProjectAnswer,
} from './restAnswers.ts';

/** The fields that requests here can carry. */
interface Sent {
  readonly base?: string;
  readonly body?: string;
  /**
   * Skips the required checks alone; a moved head or a conflict still stops the merge.
   */
  readonly bypass_rules?: boolean;
  readonly commit_message?: string;
  readonly commit_title?: string;
  readonly draft?: boolean;
  /**
   * Either a branch of the project itself or `owner:branch` for one in a fork.
   */
  readonly head?: string;
  /**
   * Only `direct_merge` makes a difference: it goes round the queue.
   */
  readonly merge_action?: string;
  readonly merge_method?: MergeMethod;
  readonly name?: string;
  readonly private?: boolean;
  /**
   * The head that the pull must still have when it is merged; without it the head isn't compared.
   */
  readonly sha?: string;
  readonly state?: 'open' | 'closed';
  readonly title?: string;
}

export interface Projects {
  readonly all: readonly HostedProject[];
  make(fullName: string, made?: NewProject, parent?: HostedProject): HostedProject;
  /** The next id of a comment. */
  nextId(): number;
}

export interface Asked {
  readonly projects: Projects;
  /**
   * Has to be set for every route, so handlers don't deal with requests that lack a sign-in.
   */
  readonly login: string;
  /** What the words in braces stand for. */
  readonly named: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  readonly sent: Sent;
}

/**
 * What `ofProject` hands on: the project exists and the login has some permission on it.
 */
interface AskedOfProject extends Asked {
  readonly project: HostedProject;
}

/**
 * The pull has been refreshed by `ofPull` before a handler gets it.
 */
interface AskedOfPull extends AskedOfProject {
  readonly pull: HostedPull;
}

type Route = (asked: Asked) => Answer;

/** Merges that were asked for, by their id; GitHub keeps each result for a day. */
const merges = new Map<string, unknown>();

/** Method and path as GitHub's own description writes them; the first that fits answers. */
export const ROUTES: Readonly<Record<string, Route>> = {
  'GET /user': ({ login }) => ok(accountAnswer(login)),
  'GET /user/repos': ({ projects, login, query }) =>
    page(
      projects.all
        .filter((project) => ['admin', 'write'].includes(project.permissionOf(login) ?? ''))
        .toSorted((a, b) => b.updatedAt - a.updatedAt)
        .map((project) => projectAnswer(project, login)),
      query,
    ),
  'POST /user/repos': ({ projects, login, sent }) =>
    created(projectAnswer(projects.make(`${login}/${sent.name}`, { private: sent.private ?? false }), login)),
  'GET /repos/{owner}/{repo}': ofProject(({ project, login }) => ok(wholeProjectAnswer(project, login))),
  'GET /repos/{owner}/{repo}/forks': ofProject(({ project, projects, login, query }) =>
    page(
      projects.all.filter(({ parent }) => parent === project).map((fork) => projectAnswer(fork, login)),
      query,
    ),
  ),
  'POST /repos/{owner}/{repo}/forks': ofProject(({ project, projects, login }) => {
    // An account has one fork of a project at most: a second request gets the existing one back
    // with the same 202.
    const own = projects.all.find((other) => other.parent === project && other.owner === login);
    if (project.owner === login) return refused('You cannot fork your own repository.', 403);
    const fork = own ?? projects.make(`${login}/${project.name}`, { private: project.isPrivate }, project);
    return { status: 202, body: wholeProjectAnswer(fork, login) };
  }),
  'GET /repos/{owner}/{repo}/rules/branches/{branch}': ofPaidProject(({ project, named, query }) =>
    page(
      named.branch === project.defaultBranch ? project.rules.map(({ bypass, ...rule }) => rule) : [],
      query,
    ),
  ),
  'GET /repos/{owner}/{repo}/rulesets/{ruleset_id}': ofPaidProject(({ project, named }) => {
    // Several rules can share a set; the first one found speaks for the whole set.
    const rule = project.rules.find(({ ruleset_id }) => String(ruleset_id) === named.ruleset_id);
    if (rule === undefined) return missing();
    // `bypass` is a field of the model, not of GitHub's rules, so the branch route strips it. Here
    // it shows under GitHub's name, and `never` stands in when a rule has none.
    const { ruleset_id: id, ruleset_source: source, bypass } = rule;
    return ok({
      id,
      name: 'Rules',
      source,
      enforcement: 'active',
      current_user_can_bypass: bypass ?? 'never',
    });
  }),
  'GET /repos/{owner}/{repo}/branches/{branch}': ofProject(({ project, named }) => {
    const sha = project.tip(named.branch ?? '');
    return sha === undefined
      ? missing('Branch not found')
      : ok({ name: named.branch, commit: { sha }, protected: false });
  }),
  'GET /repos/{owner}/{repo}/git/ref/{ref}': ofProject(({ project, named }) => {
    // The path carries the ref without its first part: `heads/main` is looked up as
    // `refs/heads/main`.
    const sha = project.commitAt(`refs/${named.ref}`);
    return sha === undefined ? missing() : ok({ ref: `refs/${named.ref}`, object: { sha, type: 'commit' } });
  }),
  'GET /repos/{owner}/{repo}/commits/{ref}/check-runs': atCommit(({ project, query }, sha) => {
    // Check runs have two sources: those that apps reported for the commit, and the jobs of
    // workflow runs on it, which carry their run's id as the suite.
    const reported = (project.checks.get(sha) ?? []).map((check) => checkRunAnswer(sha, check));
    const jobs = project.runs
      .filter(({ headSha }) => headSha === sha)
      .flatMap((run) => run.jobs.map((job) => checkRunAnswer(sha, job, run.id)));
    return counted('check_runs', [...reported, ...jobs], query);
  }),
  'GET /repos/{owner}/{repo}/commits/{ref}/status': atCommit((asked, sha) => {
    const statuses = asked.project.statuses.get(sha) ?? [];
    // The order of this list is the ranking: with one failed and one pending status the result is
    // `failure`.
    const worst = ['error', 'failure', 'pending'].find((state) =>
      statuses.some((status) => status.state === state),
    );
    const answers = statuses.map((status) => statusAnswer(sha, status));
    // The summary knows no `error`, so that becomes `failure`. A commit without statuses is
    // `pending`, and `success` is left only when none of the three worse states occurs.
    const state = statuses.length === 0 ? 'pending' : worst === 'error' ? 'failure' : (worst ?? 'success');
    return counted('statuses', answers, asked.query, { state, sha });
  }),
  'GET /repos/{owner}/{repo}/commits/{ref}': atCommit(({ project, query }, sha) => {
    // `--root` lists the files of a first commit as added, `-m --first-parent` compares a merge
    // with its first parent instead of printing nothing, and `-M` reports a rename as one line
    // with two paths.
    const changed = git(
      project.dir,
      ...['diff-tree', '-r', '-m', '--first-parent', '--root', '--no-commit-id', '--name-status', '-M', sha],
    );
    const files = changed.split('\n').flatMap((line) => {
      // A rename reads `R100`, old path, new path, separated by tabs; other kinds have one path.
      // The letter alone decides, since the number after it is how alike the files are.
      const [kind = '', first, second] = line.split('\t');
      const status = { A: 'added', D: 'removed', R: 'renamed' }[kind.charAt(0)] ?? 'modified';
      // Empty output still splits into one empty line, which has no path and is dropped here.
      if (first === undefined) return [];
      return [second ? { filename: second, previous_filename: first, status } : { filename: first, status }];
    });
    const { body, headers } = page(files, query, 300);
    return { status: 200, body: { sha, files: body }, ...(headers && { headers }) };
  }),
  'GET /repos/{owner}/{repo}/contents/{path}': ofProject(({ project, named, query }) => {
    const name = `${query.get('ref') ?? project.defaultBranch}:${named.path}`;
    // `main:docs` is split into the two arguments `main` and `docs`. Git prints `tree` for a
    // directory, and nothing at all for a path that isn't in that version.
    const type = git(project.dir, 'ls-tree', '--format=%(objecttype)', ...name.split(':'));
    return type === '' ? missing() : ok({ type: type === 'tree' ? 'dir' : 'file', path: named.path });
  }),
  'GET /repos/{owner}/{repo}/actions/runs': ofProject(({ project, query }) => {
    const sha = query.get('head_sha');
    const runs = project.runs.filter(({ headSha }) => sha === null || headSha === sha);
    return counted(
      'workflow_runs',
      runs.map((run) => runAnswer(project, run)),
      query,
    );
  }),
  'GET /repos/{owner}/{repo}/actions/runs/{run_id}': ofRun(({ project }, run) => ok(runAnswer(project, run))),
  'GET /repos/{owner}/{repo}/actions/runs/{run_id}/jobs': ofRun(({ query }, run) =>
    counted(
      'jobs',
      run.jobs.map((job) => jobAnswer(run, job)),
      query,
    ),
  ),
  'POST /repos/{owner}/{repo}/actions/runs/{run_id}/rerun': ofRun((_asked, run) => {
    // A missing conclusion is what makes a run or job count as in progress, so deleting it starts
    // both again. The jobs need it too, as each is told by its own conclusion.
    delete run.conclusion;
    for (const job of run.jobs) delete job.conclusion;
    return created({});
  }),
  'POST /repos/{owner}/{repo}/actions/jobs/{job_id}/rerun': ofRun((_asked, run, job) => {
    // The run goes back to in progress with this one job, while its other jobs keep their
    // conclusions.
    delete run.conclusion;
    delete job?.conclusion;
    return created({});
  }),
  'GET /repos/{owner}/{repo}/actions/jobs/{job_id}': ofRun((_asked, run, job) =>
    job ? ok(jobAnswer(run, job)) : missing(),
  ),
  'GET /repos/{owner}/{repo}/actions/jobs/{job_id}/logs': ofRun(({ named }) =>
    storedAt('logs', Number(named.job_id)),
  ),
  'GET /repos/{owner}/{repo}/actions/artifacts/{artifact_id}': ofRun(({ named }, run) => {
    const artifact = run.artifacts.find(({ id }) => String(id) === named.artifact_id);
    return artifact ? ok(artifactAnswer(run, artifact)) : missing();
  }),
  'GET /repos/{owner}/{repo}/actions/artifacts/{artifact_id}/{archive_format}': ofRun(({ named }) =>
    storedAt('artifacts', Number(named.artifact_id)),
  ),
  'GET /repos/{owner}/{repo}/pulls': ofProject(({ project, login, query }) => {
    // Splits at the first colon only: `octo:fix/a:b` gives `octo` and `fix/a:b`. Without a `head`,
    // the lone colon gives an empty branch, which turns the filter below off.
    const [owner, branch] = (query.get('head') ?? ':').split(/:(.*)/s);
    const state = query.get('state') ?? 'open';
    const pulls = project.pulls.filter(
      (pull) =>
        (state === 'all' || pull.state === state) &&
        (!branch || (pull.branch === branch && pull.from.owner.toLowerCase() === owner?.toLowerCase())),
    );
    return page(
      pulls.toReversed().map((pull) => {
        // The list leaves these four out, so a client has to ask for the single pull to learn
        // whether it can be merged.
        const { merged, mergeable, mergeable_state, maintainer_can_modify, ...listed } = pullAnswer(
          project,
          pull,
          login,
        );
        return listed;
      }),
      query,
    );
  }),
  'POST /repos/{owner}/{repo}/pulls': ofProject(openPull),
  'GET /repos/{owner}/{repo}/pulls/{pull_number}': ofPull(({ project, pull, login }) =>
    ok(pullAnswer(project, pull, login)),
  ),
  'PATCH /repos/{owner}/{repo}/pulls/{pull_number}': ofPull(({ project, pull, login, sent }) => {
    // The author may edit a pull without push access to the project.
    if (pull.login !== login && !project.mayPush(login)) return refused('Must have push access.', 403);
    if (pull.mergedAs !== undefined && sent.state === 'open')
      return refused('Validation Failed', 422, 'state');
    if (sent.base !== undefined && project.tip(sent.base) === undefined)
      return refused('Validation Failed', 422, 'base');
    // Runs after all the refusals, so a refused request changes nothing. Fields that weren't sent
    // keep their value, while an empty text does replace the old one.
    Object.assign(pull, {
      title: sent.title ?? pull.title,
      body: sent.body ?? pull.body,
      base: sent.base ?? pull.base,
      state: sent.state ?? pull.state,
      updatedAt: Date.now(),
    });
    return ok(pullAnswer(project, pull, login));
  }),
  'PUT /repos/{owner}/{repo}/pulls/{pull_number}/merge': ofPull((asked) => {
    const { project, pull, sent } = asked;
    if (!project.mayPush(asked.login)) return refused('Resource not accessible', 403);
    if (pull.state === 'closed' || pull.draft) return refused('Pull Request is not mergeable', 405);
    // With a queue this route never merges; `mergeInBackground` is the way in.
    if (project.hasQueue) return refused('Changes must be made through the merge queue', 405);
    const merged = project.merge(pull, orderOf(sent));
    if ('sha' in merged)
      return ok({ sha: merged.sha, merged: true, message: 'Pull Request successfully merged' });
    // The two kinds of refusal differ only in their words: `merge` begins with `Head branch` when
    // the head has moved, which is a conflict (409). A missing check or a merge conflict gives
    // 405. Rewording that text changes the status here.
    return refused(merged.refusal, merged.refusal.startsWith('Head branch') ? 409 : 405);
  }),
  'PUT /repos/{owner}/{repo}/pulls/{pull_number}/merge-async': ofPull(mergeInBackground),
  'GET /repos/{owner}/{repo}/pulls/{pull_number}/merge-async/{uuid}': ({ named }) => {
    // The result is stored while the order is being taken, so the first question already gets it
    // and not `pending`.
    const merge = merges.get(named.uuid ?? '');
    return merge === undefined ? missing() : ok(merge);
  },
  'GET /repos/{owner}/{repo}/issues/{issue_number}/comments': ofPull(({ pull, query }) =>
    page(pull.comments.map(commentAnswer), query),
  ),
  'POST /repos/{owner}/{repo}/issues/{issue_number}/comments': ofPull(({ pull, projects, login, sent }) => {
    const comment = { id: projects.nextId(), login, body: sent.body ?? '' };
    pull.comments.push(comment);
    return created(commentAnswer(comment));
  }),
  'PATCH /repos/{owner}/{repo}/issues/comments/{comment_id}': ofProject(({ project, named, sent }) => {
    // The path names no pull, so the comment is sought in all of them, and ids must not repeat
    // between pulls.
    const comment = project.pulls
      .flatMap(({ comments }) => comments)
      .find(({ id }) => String(id) === named.comment_id);
    if (comment === undefined) return missing();
    comment.body = sent.body ?? '';
    return ok(commentAnswer(comment));
  }),
  'GET /repos/{owner}/{repo}/pulls/{pull_number}/comments': ofPull(({ query }) => page([], query)),
  'GET /repos/{owner}/{repo}/pulls/{pull_number}/reviews': ofPull(({ query }) => page([], query)),
  'GET /repos/{owner}/{repo}/collaborators/{username}/permission': ofProject(({ project, login, named }) => {
    if (!project.mayPush(login))
      return refused('Must have push access to view collaborator permission.', 403);
    // Someone without access is answered with `none` and status 200, not with a 404.
    const permission = project.permissionOf(named.username) ?? 'none';
    return ok({ permission, role_name: permission, user: accountAnswer(named.username ?? '') });
  }),
};

export function refused(message: string, status: number, field?: string): Answer {
  // Without a field this is undefined and its spread adds no `errors` key.
  const errors = field && { errors: [{ resource: 'PullRequest', field, code: 'invalid' }] };
  return { status, body: { message, documentation_url: 'https://docs.github.com/rest', ...errors } };
}

export function missing(message = 'Not Found'): Answer {
  return refused(message, 404);
}

/**
 * `total_count` is the number of items before paging, so it can exceed what the page holds. Status
 * and headers of `page` are kept, and `more` adds fields next to the list.
 */
function counted(field: string, items: readonly unknown[], query: URLSearchParams, more = {}): Answer {
  const { body, ...answer } = page(items, query);
  return { ...answer, body: { total_count: items.length, [field]: body, ...more } };
}

/** A project that the sign-in may not see isn't there for it. */
function ofProject(answer: (asked: AskedOfProject) => Answer): Route {
  return (asked) => {
    // Both sides are put in lower case, since GitHub's names don't depend on it.
    const fullName = `${asked.named.owner}/${asked.named.repo}`.toLowerCase();
    const project = asked.projects.all.find((one) => one.fullName.toLowerCase() === fullName);
    return project?.permissionOf(asked.login) ? answer({ ...asked, project }) : missing();
  };
}

/** What the free plan has for public projects alone. */
function ofPaidProject(answer: (asked: AskedOfProject) => Answer): Route {
  // The plan is looked at inside `ofProject`, so a project that the login may not see gives 404
  // and not this 403.
  return ofProject((asked) =>
    asked.project.isPrivate && asked.project.plan === 'free'
      ? refused('Upgrade to GitHub Pro or make this repository public to enable this feature.', 403)
      : answer(asked),
  );
}

function ofPull(answer: (asked: AskedOfPull) => Answer): Route {
  return ofProject((asked) => {
    // GitHub treats pulls as issues too, so the comment routes reach the same pull under
    // `issue_number`.
    const number = asked.named.pull_number ?? asked.named.issue_number;
    const pull = asked.project.pulls.find((one) => String(one.number) === number);
    return pull ? answer({ ...asked, pull: asked.project.refresh(pull) }) : missing();
  });
}

/** The run that was asked for, by its own id or by that of a job or an artifact of it. */
function ofRun(answer: (asked: AskedOfProject, run: HostedRun, job?: HostedJob) => Answer): Route {
  return ofProject((asked) => {
    const { run_id, job_id, artifact_id } = asked.named;
    // A route's path names some of these ids and the others are undefined, which no id turned into
    // text can equal. So a run is found only by an id that was really asked for.
    const run = asked.project.runs.find(
      ({ id, jobs, artifacts }) =>
        String(id) === run_id ||
        jobs.some((job) => String(job.id) === job_id) ||
        artifacts.some((artifact) => String(artifact.id) === artifact_id),
    );
    // Stays undefined on routes that name a run or an artifact, which is why handlers take the job
    // as optional.
    const job = run?.jobs.find(({ id }) => String(id) === job_id);
    return run ? answer(asked, run, job) : missing();
  });
}

function atCommit(answer: (asked: AskedOfProject, sha: string) => Answer): Route {
  return ofProject((asked) => {
    const ref = asked.named.ref ?? '';
    // A branch of that name wins over other readings of the ref. Handlers get the resolved commit,
    // because checks and statuses are keyed by it.
    const sha = asked.project.tip(ref) ?? asked.project.commitAt(ref);
    return sha === undefined ? refused(`No commit found for SHA: ${ref}`, 422) : answer(asked, sha);
  });
}

function openPull({ project, projects, login, sent }: AskedOfProject): Answer {
  const [owner, branch = ''] = sent.head?.includes(':')
    ? sent.head.split(/:(.*)/s)
    : [project.owner, sent.head];
  // Another owner counts only with a direct fork of this project; otherwise `from` is undefined
  // and the head is refused.
  const from =
    owner === project.owner
      ? project
      : projects.all.find((one) => one.owner === owner && one.parent === project);
  const head = from?.tip(branch);
  const base = project.tip(sent.base ?? '');
  if (from === undefined || head === undefined) return refused('Validation Failed', 422, 'head');
  if (base === undefined) return refused('Validation Failed', 422, 'base');
  // A duplicate has the same source project, branch and base and is still open. The same branch
  // may go into another base, or be opened again after its pull was closed.
  const isOpen = project.pulls.some(
    (pull) =>
      pull.state === 'open' && pull.from === from && pull.branch === branch && pull.base === sent.base,
  );
  if (isOpen || head === base) {
    const message = isOpen
      ? `A pull request already exists for ${owner}:${branch}.`
      : `No commits between ${sent.base} and ${branch}`;
    const errors = [{ resource: 'PullRequest', code: 'custom', message }];
    return { status: 422, body: { message: 'Validation Failed', errors } };
  }
  const pull = project.open({
    ...{ login, from, branch, base: sent.base ?? '', title: sent.title ?? '' },
    ...{ body: sent.body ?? '', draft: sent.draft ?? false },
  });
  return created(pullAnswer(project, pull, login));
}

/** GitHub takes the order, answers with its id, and tells under it what came of it. */
function mergeInBackground({ project, pull, login, sent }: AskedOfPull): Answer {
  if (!project.mayPush(login)) return refused('Resource not accessible', 403);
  // The one shape for results, used both for immediate answers and for what is stored under an
  // order's id.
  const told = (status: string, message: string, more = {}) => ({ status, details: { message, ...more } });
  // Asked before the closed state, so repeating an order for a merged pull gives its commit and
  // not a failure.
  if (pull.mergedAs !== undefined) {
    return ok(told('merged', 'Pull request is already merged.', { sha: pull.mergedAs }));
  }
  if (pull.queued) return ok(told('enqueued', 'Pull request is already in the merge queue.'));
  if (pull.state === 'closed') return { status: 400, body: told('failed', 'Pull request is closed.') };
  if (pull.draft) return { status: 400, body: told('failed', 'Pull request is a draft.') };
  const intoQueue = project.hasQueue && sent.merge_action !== 'direct_merge';
  // Any one of the three is enough to refuse, because `runQueue` squashes with its default title
  // and would ignore them.
  if (intoQueue && (sent.merge_method ?? sent.commit_title ?? sent.commit_message) !== undefined) {
    const message = 'merge_method, commit_title and commit_message are only supported for direct merges.';
    return { status: 400, body: told('failed', message) };
  }
  const uuid = crypto.randomUUID();
  if (intoQueue) {
    // Only marks the pull; it is merged when `runQueue` is called. Without a queue the merge below
    // happens at once.
    pull.queued = true;
    merges.set(uuid, told('enqueued', 'Pull request is in the merge queue.'));
  } else {
    const merged = project.merge(pull, orderOf(sent));
    merges.set(
      uuid,
      'sha' in merged
        ? told('merged', 'Pull request was merged.', { sha: merged.sha })
        : told('failed', merged.refusal),
    );
  }
  const order = {
    merge_method: sent.merge_method ?? 'default',
    merge_action: sent.merge_action ?? 'default',
    expected_head_sha: sent.sha ?? pull.headSha,
  };
  // Says `pending` even when the merge has just succeeded or failed; the outcome is told only
  // under the `uuid`.
  return { status: 202, body: told('pending', 'Merge request enqueued.', { uuid, ...order }) };
}

/**
 * What wasn't sent stays undefined, which `merge` takes as no comparison of the head, a title made
 * of the pull's own title and number, and required checks in force.
 */
function orderOf(sent: Sent) {
  return {
    sha: sent.sha,
    method: sent.merge_method ?? 'merge',
    title: sent.commit_title,
    message: sent.commit_message,
    bypassesRules: sent.bypass_rules,
  };
}
