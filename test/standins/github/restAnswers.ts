/*
 * Turns projects, pulls, checks, statuses and comments into the JSON shapes of GitHub's REST API.
 * The larger answers are built from the smaller: a pull holds two sides, each side a project, and
 * each project its owner's account. The login of whoever asks is handed down through them, because
 * permissions and some fields depend on it. Ids that the model lacks are computed from words, so a
 * thing keeps its id from one request to the next.
 */
import type { HostedComment } from '../hosts/hostedRepository.ts';
import type { HostedCheck, HostedProject, HostedPull, HostedStatus } from './hostedProject.ts';

// Each of these is a part of what GitHub answers, in its own names and types.

export function accountAnswer(login: string) {
  return { login, id: numberOf(login), type: 'User', site_admin: false, html_url: pageOf(login) };
}

/** A project as GitHub tells it alone: only then it names where a fork comes from. */
export function wholeProjectAnswer(project: HostedProject, login: string | undefined): Readonly<object> {
  // The parent is told by `projectAnswer`, so the nesting ends after one level, however long the
  // chain of forks is.
  const parent = project.parent && projectAnswer(project.parent, login);
  return { ...projectAnswer(project, login), ...(parent && { parent, source: parent }) };
}

/**
 * The merge settings and the clone token are there only for a login that may push. For others the
 * spread of a falsy value adds nothing, so these keys are absent rather than null.
 */
export function projectAnswer(project: HostedProject, login: string | undefined) {
  const permission = project.permissionOf(login);
  return {
    id: project.id,
    node_id: `R_${project.id}`,
    name: project.name,
    full_name: project.fullName,
    owner: accountAnswer(project.owner),
    private: project.isPrivate,
    visibility: project.isPrivate ? 'private' : 'public',
    html_url: pageOf(project.fullName),
    clone_url: `${pageOf(project.fullName)}.git`,
    default_branch: project.defaultBranch,
    fork: project.parent !== undefined,
    archived: false,
    updated_at: new Date(project.updatedAt).toISOString(),
    pushed_at: new Date(project.updatedAt).toISOString(),
    permissions: {
      admin: permission === 'admin',
      push: project.mayPush(login),
      pull: permission !== undefined,
    },
    ...(project.mayPush(login) && {
      allow_merge_commit: project.mergeMethods.includes('merge'),
      allow_squash_merge: project.mergeMethods.includes('squash'),
      allow_rebase_merge: project.mergeMethods.includes('rebase'),
      temp_clone_token: project.isPrivate ? 'A-TEMPORARY-CLONE-TOKEN' : '',
    }),
  };
}

/**
 * The id joins project and number: pull 12 of project 3 is 30012. That stays unique while a
 * project has fewer than 10,000 pulls.
 */
export function pullAnswer(project: HostedProject, pull: HostedPull, login: string | undefined) {
  // Comes before any field is read, so that the answer shows what the refresh changed.
  project.refresh(pull);
  const merged = pull.mergedAs !== undefined;
  // Only an open pull is judged; others get `mergeable: null` and `unknown`. Of the states,
  // `dirty` alone makes `mergeable` false, so a draft or a pull blocked by a check still counts as
  // mergeable.
  const state = pull.state === 'open' ? project.mergeableState(pull) : undefined;
  return {
    id: project.id * 10_000 + pull.number,
    node_id: `PR_${project.id}_${pull.number}`,
    number: pull.number,
    state: pull.state,
    title: pull.title,
    body: pull.body,
    draft: pull.draft,
    user: accountAnswer(pull.login),
    html_url: `${pageOf(project.fullName)}/pull/${pull.number}`,
    head: side(pull.from, pull.branch, pull.headSha, login),
    base: side(project, pull.base, project.tip(pull.base) ?? '', login),
    merged,
    merged_at: merged ? new Date(pull.updatedAt).toISOString() : null,
    merge_commit_sha: pull.mergedAs ?? null,
    mergeable: state === undefined ? null : state !== 'dirty',
    mergeable_state: state ?? 'unknown',
    maintainer_can_modify: pull.maintainersMayPush,
    created_at: new Date(pull.updatedAt).toISOString(),
    updated_at: new Date(pull.updatedAt).toISOString(),
  };
}

/** A check as an app reports it, or a job of a workflow's run, whose id is also that of its checks' suite. */
export function checkRunAnswer(sha: string, check: HostedCheck, run?: number) {
  // The run's id is among the hashed words, which tells jobs of the same name in two runs of one
  // commit apart. A job has no summary, so its output has null for title and summary.
  return {
    id: numberOf(`${sha}${run}${check.name}`),
    check_suite: run === undefined ? null : { id: run },
    name: check.name,
    head_sha: sha,
    status: check.conclusion === undefined ? 'in_progress' : 'completed',
    conclusion: check.conclusion ?? null,
    started_at: '2026-01-01T10:00:00Z',
    completed_at: check.conclusion === undefined ? null : '2026-01-01T10:14:00Z',
    html_url: `https://github.com/checks/${encodeURIComponent(check.name)}`,
    details_url: `https://ci.example.test/${encodeURIComponent(check.name)}`,
    output: {
      title: check.summary ?? null,
      summary: check.summary ?? null,
      text: null,
      annotations_count: 0,
      annotations_url: '',
    },
    app: { id: 15_368, slug: 'github-actions', name: 'GitHub Actions' },
  };
}

/**
 * The id comes from commit and context, not from the state, so a status that is reported anew
 * keeps it.
 */
export function statusAnswer(sha: string, status: HostedStatus) {
  return {
    id: numberOf(`${sha}${status.context}`),
    context: status.context,
    state: status.state,
    description: status.description ?? null,
    target_url: null,
  };
}

export function commentAnswer(comment: HostedComment) {
  return {
    id: comment.id,
    body: comment.body,
    user: accountAnswer(comment.login),
    author_association: 'MEMBER',
  };
}

/**
 * Permissions in `repo` are those of the asking login on that side's project, so the head in a
 * fork can show other rights than the base.
 */
function side(project: HostedProject, ref: string, sha: string, login: string | undefined) {
  return {
    ref,
    sha,
    label: `${project.owner}:${ref}`,
    user: accountAnswer(project.owner),
    repo: projectAnswer(project, login),
  };
}

function pageOf(path: string): string {
  return `https://github.com/${path}`;
}

/** The same number for the same words, as ids are. */
function numberOf(words: string): number {
  // For `ab` the steps are 7 * 31 + 97 = 314 and 314 * 31 + 98 = 9832. The remainder is taken at
  // each character, which keeps the products small enough to be exact.
  let number = 7;
  for (const char of words) number = (number * 31 + char.charCodeAt(0)) % 1_000_000_007;
  return number;
}
