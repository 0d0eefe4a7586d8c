/*
 * Zod schemas name the parts of Bitbucket Cloud's answers that are kept, and the functions after
 * them turn a parsed pull request, build status or project into the app's own records. The mappers
 * take the types inferred from those schemas, so they check nothing again and only fill in what
 * may be null or absent. Clone addresses and API paths are both built from a project's full name.
 */
import { z } from 'zod';
import { BITBUCKET_ORG, type ForgeCheckState } from '../../../shared/forge/forgeKinds.ts';
import { encodedPath } from '../../../shared/forge/forgeOf.ts';
import type { ContributionProject } from '../../../shared/records/repo.ts';
import { checkTimes } from '../checkTimes.ts';
import type { ForgeChange, ForgeCheck } from '../forge.ts';

// What the app reads of Bitbucket Cloud's answers.

const hashSchema = z.object({ hash: z.string().min(1) });

const endpointSchema = z.object({
  branch: z.object({ name: z.string() }),
  /** Null once the branch is gone. */
  commit: hashSchema.nullish(),
  /** Null once the project is gone. */
  repository: z.object({ full_name: z.string() }).nullish(),
});

export const pullSchema = z.object({
  id: z.number(),
  title: z.string(),
  description: z.string().nullish(),
  state: z.enum(['OPEN', 'MERGED', 'DECLINED', 'SUPERSEDED']),
  draft: z.boolean().optional(),
  /** Bitbucket's merge queue holds it. */
  queued: z.boolean().optional(),
  source: endpointSchema,
  destination: endpointSchema,
  merge_commit: hashSchema.nullish(),
  links: z.object({ html: z.object({ href: z.string() }).nullish() }).nullish(),
});
export type BitbucketPull = z.infer<typeof pullSchema>;

/**
 * The states are a closed list: any other word fails the parse, so `checkOf` can't meet a state
 * that `STATES` has no entry for.
 */
export const statusSchema = z.object({
  key: z.string(),
  name: z.string().nullish(),
  state: z.enum(['SUCCESSFUL', 'FAILED', 'INPROGRESS', 'STOPPED']),
  url: z.string().nullish(),
  created_on: z.string().nullish(),
  updated_on: z.string().nullish(),
});
export type BitbucketStatus = z.infer<typeof statusSchema>;

export const projectIdentitySchema = z.object({ uuid: z.string(), full_name: z.string() });

export function isOpen({ state }: BitbucketPull): boolean {
  return state === 'OPEN';
}

/** A change whose version is given by its whole id. */
export function changeOf(pull: BitbucketPull, headSha: string): ForgeChange {
  // `headSha` comes from the caller, because `source.commit` can be null and its hash need only be
  // non-empty here.
  const { source, destination } = pull;
  const from = source.repository?.full_name;
  // `headRepo` is there only for a source project that is known and differs from the destination:
  // `eve/web` into `acme/web` gives `eve/web`, while a deleted source gives no field at all.
  return {
    number: pull.id,
    url: pull.links?.html?.href ?? null,
    branch: source.branch.name,
    headSha,
    base: destination.branch.name,
    title: pull.title,
    body: pull.description ?? '',
    draft: pull.draft ?? false,
    ...(from && from !== destination.repository?.full_name && { headRepo: from }),
  };
}

const STATES: Readonly<Record<BitbucketStatus['state'], ForgeCheckState>> = {
  SUCCESSFUL: 'success',
  FAILED: 'failure',
  INPROGRESS: 'pending',
  STOPPED: 'cancelled',
};

export function checkOf(status: BitbucketStatus): ForgeCheck {
  const { key, name, url: link } = status;
  const state = STATES[status.state];
  // The state goes along because `checkTimes` leaves out the end of a pending check, whose
  // `updated_on` isn't an end yet.
  const times = checkTimes(state, status.created_on, status.updated_on);
  // With `||` an empty name falls back to the key too, which `??` would let through.
  return { name: name || key, state, ...times, ...(link && { link }) };
}

export function contributionProjectOf(project: z.infer<typeof projectIdentitySchema>): ContributionProject {
  return { id: project.uuid, fullName: project.full_name, origin: cloneAddressOf(project.full_name) };
}

export function cloneAddressOf(fullName: string): string {
  return `https://${BITBUCKET_ORG}/${fullName}.git`;
}

/** A project in the API. */
export function pathOf(fullName: string): string {
  return `/repositories/${encodedPath(fullName)}`;
}
