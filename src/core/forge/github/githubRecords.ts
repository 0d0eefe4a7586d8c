/*
 * Describes the parts of GitHub's JSON that the app reads and maps the parsed records onto the
 * app's own forge types. The zod objects drop keys they don't name, and a missing or mistyped
 * required field fails the parse. A pull read by itself carries more than one taken from a list,
 * so its schema extends the listed one, and each mapper asks for the narrowest shape it needs. The
 * mappers are pure and take only values that have been parsed already.
 */
import { z } from 'zod';
import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import type { ContributionProject } from '../../../shared/records/repo.ts';
import type { ForgeChange, ForgePull, ForgeReadiness } from '../forge.ts';

// What the app reads of GitHub's answers.

const accountSchema = z.object({ id: z.number(), login: z.string() });

const projectIdentitySchema = z.object({ id: z.number(), full_name: z.string(), clone_url: z.string() });

export const projectSchema = projectIdentitySchema.extend({
  owner: accountSchema,
  html_url: z.string(),
  private: z.boolean(),
  default_branch: z.string(),
  pushed_at: z.string().nullish(),
  updated_at: z.string().nullish(),
  permissions: z.object({ push: z.boolean() }).optional(),
  /** Told only to those who may push. */
  allow_squash_merge: z.boolean().optional(),
  allow_rebase_merge: z.boolean().optional(),
  allow_merge_commit: z.boolean().optional(),
  parent: projectIdentitySchema.optional(),
});
export type GitHubProject = z.infer<typeof projectSchema>;

const sideSchema = z.object({
  ref: z.string(),
  sha: z.string(),
  user: accountSchema.nullish(),
  /** Null once its project is gone. */
  repo: z.object({ id: z.number(), full_name: z.string() }).nullable(),
});

/** As a list has it. */
export const listedPullSchema = z.object({
  number: z.number(),
  node_id: z.string(),
  html_url: z.string(),
  state: z.enum(['open', 'closed']),
  title: z.string(),
  body: z.string().nullable(),
  draft: z.boolean().optional(),
  head: sideSchema,
  base: sideSchema,
  updated_at: z.string(),
});

/**
 * `mergeable` is null while GitHub is still working out whether the pull merges, so null must not
 * be read as a no. `readinessOf` keeps the two apart.
 */
export const pullSchema = listedPullSchema.extend({
  merged: z.boolean(),
  merge_commit_sha: z.string().nullable(),
  mergeable: z.boolean().nullable(),
  mergeable_state: z.string(),
  maintainer_can_modify: z.boolean().optional(),
});
export type GitHubPull = z.infer<typeof pullSchema>;

export const viewerSchema = accountSchema;

export function changeOf(pull: z.infer<typeof listedPullSchema>): ForgeChange {
  const { head, base } = pull;
  // `headRepo` appears only when the head lies in another project than the base: ids 7 and 3 give
  // it, 3 and 3 don't. A head whose project is gone leaves it out too, so its absence alone
  // doesn't prove that the branch is in the base project.
  return {
    number: pull.number,
    url: pull.html_url,
    branch: head.ref,
    headSha: head.sha,
    base: base.ref,
    title: pull.title,
    body: pull.body ?? '',
    draft: pull.draft ?? false,
    ...(head.repo && head.repo.id !== base.repo?.id && { headRepo: head.repo.full_name }),
  };
}

export function forgePullOf(pull: GitHubPull): ForgePull {
  const { head } = pull;
  // Unlike in `changeOf`, `headRepo` is given here whenever the head's project still exists, also
  // when that is the base project itself.
  return {
    number: pull.number,
    state: pull.state,
    merged: pull.merged,
    // Until it's merged, this is only GitHub's try.
    ...(pull.merged && pull.merge_commit_sha && { mergedSha: pull.merge_commit_sha }),
    headSha: head.sha,
    base: pull.base.ref,
    readiness: readinessOf(pull),
    ...(head.repo && { headRepo: head.repo.full_name, headRepoId: head.repo.id }),
    ...(pull.maintainer_can_modify && { maintainerCanModify: true }),
    branch: head.ref,
    title: pull.title,
    updatedAt: pull.updated_at,
  };
}

/**
 * Takes only the identity fields, so that a full project and the `parent` inside it both fit.
 */
export function contributionProjectOf(project: z.infer<typeof projectIdentitySchema>): ContributionProject {
  return { id: project.id, fullName: project.full_name, origin: project.clone_url };
}

export function forgeProjectOf(project: GitHubProject): ForgeProject {
  return {
    fullName: project.full_name,
    cloneUrl: project.clone_url,
    url: project.html_url,
    updatedAt: project.pushed_at ?? project.updated_at ?? null,
    private: project.private,
  };
}

/** A check that isn't required can fail or still run: GitHub merges nevertheless. */
const READINESS: Readonly<Record<string, ForgeReadiness>> = {
  clean: 'clean',
  has_hooks: 'clean',
  unstable: 'clean',
  blocked: 'blocked',
  draft: 'blocked',
  behind: 'behind',
  dirty: 'conflict',
};

function readinessOf({ mergeable, mergeable_state }: GitHubPull): ForgeReadiness {
  // An explicit false wins over the state word: `mergeable: false` with the state `blocked` is a
  // conflict, not a block. Null and true both go on to the table.
  if (mergeable === false) return 'conflict';
  // A word that the table lacks, such as `unknown`, gives `computing`, so a state that GitHub adds
  // later is not taken for a mergeable one.
  return READINESS[mergeable_state] ?? 'computing';
}
