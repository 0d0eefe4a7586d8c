import { z } from 'zod';
import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import type { ContributionProject } from '../../../shared/records/repo.ts';
import type { ForgeChange, ForgePull, ForgeReadiness } from '../forge.ts';

// What the app reads of GitLab's answers.

const projectIdentitySchema = z.object({
  id: z.number(),
  path_with_namespace: z.string(),
  http_url_to_repo: z.string(),
});
const accessSchema = z.object({ access_level: z.number() }).nullish();

/** As a list has it: what a project allows, and to whom, is told only by its own record. */
export const listedProjectSchema = projectIdentitySchema.extend({
  web_url: z.string(),
  last_activity_at: z.string().nullish(),
  visibility: z.enum(['public', 'internal', 'private']).optional(),
});

export const projectSchema = listedProjectSchema.extend({
  visibility: z.enum(['public', 'internal', 'private']),
  /** A project without a commit has none. */
  default_branch: z.string().nullish(),
  squash_option: z.enum(['default_off', 'default_on', 'always', 'never']).optional(),
  namespace: z.object({ id: z.number(), kind: z.string(), path: z.string() }),
  /** Told of a person's own projects, not of a group's. */
  owner: z.object({ id: z.number() }).nullish(),
  permissions: z.object({ project_access: accessSchema, group_access: accessSchema }).optional(),
  forked_from_project: projectIdentitySchema.nullish(),
  enforce_auth_checks_on_uploads: z.boolean().optional(),
});
export type GitLabProject = z.infer<typeof projectSchema>;

export const pipelineSchema = z.object({
  id: z.number(),
  project_id: z.number(),
  name: z.string().nullish(),
  sha: z.string(),
  ref: z.string().nullish(),
  status: z.string(),
  source: z.string().nullish(),
  web_url: z.string().nullish(),
});
export type GitLabPipeline = z.infer<typeof pipelineSchema>;

/** As much of a merge request as tells whose it is. */
export const listedRequestSchema = z.object({
  iid: z.number(),
  source_branch: z.string(),
  source_project_id: z.number().nullish(),
  target_project_id: z.number().nullish(),
});
export type ListedRequest = z.infer<typeof listedRequestSchema>;

export const mergeRequestSchema = listedRequestSchema.extend({
  web_url: z.string(),
  title: z.string(),
  description: z.string().nullish(),
  /** "locked" while GitLab merges it. */
  state: z.enum(['opened', 'locked', 'closed', 'merged']),
  sha: z.string(),
  target_branch: z.string(),
  draft: z.boolean(),
  merge_commit_sha: z.string().nullish(),
  squash_commit_sha: z.string().nullish(),
  detailed_merge_status: z.string().optional(),
  merge_status: z.string().optional(),
  allow_collaboration: z.boolean().nullish(),
  updated_at: z.string().nullish(),
  /** The newest pipeline of what it holds. */
  head_pipeline: pipelineSchema.nullish(),
});
export type GitLabMergeRequest = z.infer<typeof mergeRequestSchema>;

/** The access level from which on a person may push. */
const DEVELOPER = 30;
/** The mark that GitLab puts before the title of a draft. */
const DRAFT = 'Draft: ';
const DRAFT_MARKS = /^(?:\s*(?:draft:|\[draft\]|\(draft\)))+\s*/i;

export function changeOf(request: GitLabMergeRequest): ForgeChange {
  const { source_project_id: from } = request;
  return {
    number: request.iid,
    url: request.web_url,
    branch: request.source_branch,
    headSha: request.sha,
    base: request.target_branch,
    title: titleOf(request),
    body: request.description ?? '',
    draft: request.draft,
    ...(from && !isFromItsProject(request) && { headRepo: projectById(from) }),
  };
}

export function forgePullOf(request: GitLabMergeRequest, fullName: string): ForgePull {
  const { state, source_project_id: from, target_project_id: to, updated_at: updatedAt } = request;
  const merged = state === 'merged';
  const headRepo = from && to ? (from === to ? fullName : projectById(from)) : undefined;
  return {
    number: request.iid,
    state: merged || state === 'closed' ? 'closed' : 'open',
    merged,
    ...(merged && { mergedSha: mergedAs(request) }),
    headSha: request.sha,
    base: request.target_branch,
    readiness: readinessOf(request),
    ...(headRepo && { headRepo }),
    ...(from && { headRepoId: from }),
    ...(request.allow_collaboration && { maintainerCanModify: true }),
    branch: request.source_branch,
    title: titleOf(request),
    ...(updatedAt && { updatedAt }),
  };
}

/** What a merge made: a fast-forward has no merge commit, and without a squash no commit of its own. */
export function mergedAs(request: GitLabMergeRequest): string {
  return request.merge_commit_sha || request.squash_commit_sha || request.sha;
}

/** Whether the branch is the project's own, not a fork's of the same name. */
export function isFromItsProject({ source_project_id: from, target_project_id: to }: ListedRequest): boolean {
  return typeof from === 'number' && from === to;
}

/** The title without the mark of a draft, which stands beside it. */
function titleOf({ title, draft }: GitLabMergeRequest): string {
  return draft ? title.replace(DRAFT_MARKS, '') : title;
}

/** A title as GitLab takes it. */
export function markedTitle(title: string, isDraft: boolean): string {
  return isDraft ? DRAFT + title : title;
}

/** A project's name can change; its number stays. */
function projectById(id: number): string {
  return `gitlab-project:${id}`;
}

export function forgeProjectOf(project: z.infer<typeof listedProjectSchema>): ForgeProject {
  const { visibility = 'public' } = project;
  return {
    fullName: project.path_with_namespace,
    cloneUrl: project.http_url_to_repo,
    url: project.web_url,
    updatedAt: project.last_activity_at ?? null,
    // Whoever is signed in to the server sees an internal one, and nobody else.
    private: visibility !== 'public',
  };
}

export function contributionProjectOf(project: z.infer<typeof projectIdentitySchema>): ContributionProject {
  return { id: project.id, fullName: project.path_with_namespace, origin: project.http_url_to_repo };
}

/** What the sign-in may do in the project, by itself and through its groups. */
export function rolesIn({ permissions }: GitLabProject) {
  const { project_access: project, group_access: group } = permissions ?? {};
  return { project: project?.access_level ?? 0, group: group?.access_level ?? 0 };
}

export function mayPushTo(project: GitLabProject): boolean {
  const { project: own, group } = rolesIn(project);
  return Math.max(own, group) >= DEVELOPER;
}

const READINESS: Readonly<Record<string, ForgeReadiness>> = {
  mergeable: 'clean',
  need_rebase: 'behind',
  conflict: 'conflict',
  broken_status: 'conflict',
  unchecked: 'computing',
  checking: 'computing',
  preparing: 'computing',
  approvals_syncing: 'computing',
};
/** What a server says that doesn't tell why yet. */
const OLDER_READINESS: Readonly<Record<string, ForgeReadiness>> = {
  can_be_merged: 'clean',
  cannot_be_merged: 'conflict',
};

function readinessOf(request: GitLabMergeRequest): ForgeReadiness {
  const { state, detailed_merge_status: detailed, merge_status: older = '' } = request;
  if (state === 'locked') return 'computing';
  // Every other word is a rule that holds the change.
  if (detailed !== undefined) return READINESS[detailed] ?? 'blocked';
  return OLDER_READINESS[older] ?? 'computing';
}
