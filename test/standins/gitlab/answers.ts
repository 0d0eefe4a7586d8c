import type { HostedJob, HostedPipeline, HostedProject, HostedRequest } from './hostedProject.ts';

// Each of these is a part of what GitLab answers, in its own names and types.

const LEVELS = { admin: 50, write: 30, read: 20 } as const;

export function accountAnswer(login: string) {
  return { id: numberOf(login), username: login, name: login, state: 'active' };
}

/** As lists tell it that were asked for little. */
export function simpleProjectAnswer(host: string, project: HostedProject) {
  // `ann/tool` without members is personal; `ann/tool` with a member, or `team/sub/tool`, belongs
  // to a group. projectAnswer names an owner only for the personal kind.
  const isPersonal = !project.owner.includes('/') && project.members.size === 0;
  return {
    id: project.id,
    name: project.name,
    path: project.name,
    path_with_namespace: project.fullName,
    default_branch: project.defaultBranch,
    http_url_to_repo: `https://${host}/${project.fullName}.git`,
    ssh_url_to_repo: `git@${host}:${project.fullName}.git`,
    web_url: `https://${host}/${project.fullName}`,
    last_activity_at: new Date(project.updatedAt).toISOString(),
    visibility: project.visibility,
    namespace: {
      id: numberOf(project.owner),
      kind: isPersonal ? 'user' : 'group',
      path: project.owner.split('/').at(-1) ?? '',
      full_path: project.owner,
    },
  };
}

/**
 * The answer depends on who asks. A conditional spread leaves its key out altogether when the
 * condition fails, whereas the two kinds of access are told as null.
 */
export function projectAnswer(host: string, project: HostedProject, login: string) {
  const own = project.members.get(login);
  const simple = simpleProjectAnswer(host, project);
  const { parent } = project;
  return {
    ...simple,
    ...(simple.namespace.kind === 'user' && { owner: accountAnswer(project.owner) }),
    squash_option: project.squashOption,
    merge_method: project.mergeMethod,
    enforce_auth_checks_on_uploads: project.guardsUploads,
    permissions: {
      project_access: own ? { access_level: LEVELS[own], notification_level: 3 } : null,
      group_access: login === project.owner ? { access_level: LEVELS.admin, notification_level: 3 } : null,
    },
    ...(parent && { forked_from_project: simpleProjectAnswer(host, parent) }),
    ...(project.permissionOf(login) === 'admin' && { runners_token: 'GR1348941-a-secret' }),
  };
}

export function requestAnswer(host: string, project: HostedProject, request: HostedRequest) {
  // This comes first, since the status and the fields below are read from the request as it then
  // stands.
  project.refresh(request);
  const status = project.mergeStatus(request);
  const { merge, squash } = project.mergedCommits(request);
  // Project 3 and request 12 give the id 30012, so ids stay apart across projects while request
  // numbers are below 10,000. For the state, mergedAs is asked before the request's own state.
  return {
    id: project.id * 10_000 + request.number,
    iid: request.number,
    project_id: project.id,
    title: request.draft ? `Draft: ${request.title}` : request.title,
    description: request.body,
    state: request.mergedAs ? 'merged' : request.state === 'open' ? 'opened' : 'closed',
    draft: request.draft,
    sha: request.headSha,
    source_branch: request.branch,
    target_branch: request.base,
    source_project_id: request.from.id,
    target_project_id: project.id,
    merge_commit_sha: merge,
    squash_commit_sha: squash,
    merge_status: status === 'mergeable' ? 'can_be_merged' : 'cannot_be_merged',
    detailed_merge_status: status,
    web_url: `https://${host}/${project.fullName}/-/merge_requests/${request.number}`,
    updated_at: new Date(request.updatedAt).toISOString(),
    author: accountAnswer(request.login),
  };
}

export function pipelineAnswer(host: string, project: HostedProject, pipeline: HostedPipeline) {
  const { id, sha, ref, status, source } = pipeline;
  const link = `https://${host}/${project.fullName}/-/pipelines/${id}`;
  return { id, iid: id, project_id: project.id, name: null, sha, ref, status, source, web_url: link };
}

export function jobAnswer(host: string, project: HostedProject, pipeline: HostedPipeline, job: HostedJob) {
  // An archive of no bytes still gets its artifacts_file, with size 0, because an empty Buffer is
  // truthy.
  return {
    id: job.id,
    name: job.name,
    stage: 'test',
    status: job.status,
    allow_failure: job.mayFail ?? false,
    web_url: `https://${host}/${project.fullName}/-/jobs/${job.id}`,
    pipeline: pipelineAnswer(host, project, pipeline),
    ...(job.archive && { artifacts_file: { filename: 'artifacts.zip', size: job.archive.length } }),
  };
}

/** The same number for the same words, as ids are. */
function numberOf(words: string): number {
  let number = 7;
  // "a" gives 7 * 31 + 97 = 314, and "ab" gives 314 * 31 + 98 = 9832. The remainder at each step
  // keeps the product small enough to be exact.
  for (const char of words) number = (number * 31 + char.charCodeAt(0)) % 1_000_000_007;
  return number;
}
