import { z } from 'zod';
import type { ForgeCheckState, ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import type { ContributionProject } from '../../../shared/records/repo.ts';
import { checkTimes } from '../checkTimes.ts';
import type { ForgeChange, ForgeCheck } from '../forge.ts';

// What the app reads of a Bitbucket Data Center server's answers.

/** Where most of the API lives, from the server's web origin on. */
export const API = '/rest/api/latest';

const linksSchema = z.object({ self: z.array(z.object({ href: z.string() })).optional() }).optional();

const identitySchema = z.object({
  id: z.number(),
  slug: z.string(),
  project: z.object({ key: z.string() }),
});
type Identity = z.infer<typeof identitySchema>;

export const projectSchema = identitySchema.extend({
  public: z.boolean().optional(),
  /** What a fork was made from. */
  origin: identitySchema.optional(),
  links: linksSchema,
});
export type DataCenterProject = z.infer<typeof projectSchema>;

const sideSchema = z.object({
  /** Whole, such as "refs/heads/main". */
  id: z.string(),
  displayId: z.string(),
  latestCommit: z.string(),
  repository: identitySchema,
});

export const pullSchema = z.object({
  id: z.number(),
  /** Every change to the pull request names the version that it was read at. */
  version: z.number(),
  title: z.string(),
  description: z.string().nullish(),
  state: z.enum(['OPEN', 'MERGED', 'DECLINED']),
  draft: z.boolean().optional(),
  fromRef: sideSchema,
  toRef: sideSchema,
  reviewers: z.array(z.object({ user: z.object({ name: z.string() }) })).default([]),
  links: linksSchema,
  properties: z.object({ mergeCommit: z.object({ id: z.string() }).optional() }).optional(),
  updatedDate: z.number().optional(),
});
export type DataCenterPull = z.infer<typeof pullSchema>;

export const branchSchema = z.object({ id: z.string(), displayId: z.string(), latestCommit: z.string() });

export const buildSchema = z.object({
  key: z.string(),
  name: z.string().nullish(),
  state: z.enum(['SUCCESSFUL', 'FAILED', 'INPROGRESS', 'CANCELLED', 'UNKNOWN']),
  url: z.string().nullish(),
  createdDate: z.number().nullish(),
  updatedDate: z.number().nullish(),
});

export function isOpen({ state }: DataCenterPull): boolean {
  return state === 'OPEN';
}

export function changeOf(pull: DataCenterPull): ForgeChange {
  const { fromRef, toRef } = pull;
  return {
    number: pull.id,
    url: pull.links?.self?.[0]?.href ?? null,
    branch: fromRef.displayId,
    headSha: fromRef.latestCommit,
    base: toRef.displayId,
    title: pull.title,
    body: pull.description ?? '',
    draft: pull.draft ?? false,
    ...(fromRef.repository.id !== toRef.repository.id && { headRepo: fullNameOf(fromRef.repository) }),
  };
}

const STATES: Readonly<Record<z.infer<typeof buildSchema>['state'], ForgeCheckState>> = {
  SUCCESSFUL: 'success',
  FAILED: 'failure',
  INPROGRESS: 'pending',
  CANCELLED: 'cancelled',
  UNKNOWN: 'pending',
};

export function checkOf(build: z.infer<typeof buildSchema>): ForgeCheck {
  const { key, name, url: link } = build;
  const state = STATES[build.state];
  const times = checkTimes(state, build.createdDate, build.updatedDate);
  return { name: name || key, state, ...times, ...(link && { link }) };
}

/** As clone addresses have it. */
export function fullNameOf({ slug, project }: Identity): string {
  return `${project.key.toLowerCase()}/${slug}`;
}

export function forgeProjectOf(project: DataCenterProject, serverUrl: string): ForgeProject {
  const { links, public: isPublic = false } = project;
  return {
    fullName: fullNameOf(project),
    cloneUrl: cloneAddressOf(project, serverUrl),
    url: links?.self?.[0]?.href ?? serverUrl,
    // A server doesn't say when.
    updatedAt: null,
    private: !isPublic,
  };
}

export function contributionProjectOf(project: Identity, serverUrl: string): ContributionProject {
  return { id: project.id, fullName: fullNameOf(project), origin: cloneAddressOf(project, serverUrl) };
}

/** Built from the address that the person signed in at: the server's own links can name another. */
function cloneAddressOf(project: Identity, serverUrl: string): string {
  return `${serverUrl}/scm/${fullNameOf(project)}.git`;
}

/** A project as the API names it. */
export interface ProjectKey {
  readonly key: string;
  readonly slug: string;
}

/** The project that a clone address names, or a full name. */
export function projectKeyOf(owner: string, name: string): ProjectKey {
  const key = owner.replace(/^scm\//i, '');
  return { key: key.startsWith('~') ? key.toLowerCase() : key.toUpperCase(), slug: name.toLowerCase() };
}

export function pathOf({ key, slug }: ProjectKey): string {
  return `${API}/projects/${encodeURIComponent(key)}/repos/${encodeURIComponent(slug)}`;
}

export function isProject({ slug, project }: Identity, wanted: ProjectKey): boolean {
  return slug.toLowerCase() === wanted.slug && project.key.toLowerCase() === wanted.key.toLowerCase();
}
