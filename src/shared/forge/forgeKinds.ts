import { z } from 'zod';

/** The kinds of code host that have change requests: pull requests, or merge requests on GitLab. */
export const forgeKindSchema = z.enum(['github', 'gitlab', 'bitbucket']);
export type ForgeKind = z.infer<typeof forgeKindSchema>;

/** Where a repository lives: on such a host, on a plain git host, or on no host at all. */
export type PlaceKind = ForgeKind | 'git' | 'none';

/** A host that the app knows to be of a kind: a public one, or a server of the person's own with a sign-in. */
export interface KnownForgeHost {
  readonly host: string;
  readonly kind: ForgeKind;
}

/** The public GitHub, which a row or a location that names no host means. */
export const GITHUB_COM = 'github.com';
export const GITLAB_COM = 'gitlab.com';
export const BITBUCKET_ORG = 'bitbucket.org';

const PUBLIC_FORGES: Readonly<Record<ForgeKind, { readonly host: string; readonly name: string }>> = {
  github: { host: GITHUB_COM, name: 'GitHub' },
  gitlab: { host: GITLAB_COM, name: 'GitLab' },
  bitbucket: { host: BITBUCKET_ORG, name: 'Bitbucket' },
};

const PUBLIC_HOSTS: readonly KnownForgeHost[] = forgeKindSchema.options.map((kind) => ({
  kind,
  host: PUBLIC_FORGES[kind].host,
}));

/** What a location of this kind means when it names no host. */
export function publicHostOf(kind: ForgeKind): string {
  return PUBLIC_FORGES[kind].host;
}

/** The kind's own name, as its public host is called. */
export function forgeKindName(kind: ForgeKind): string {
  return PUBLIC_FORGES[kind].name;
}

export function isPublicForgeHost(host: string): boolean {
  return PUBLIC_HOSTS.some((known) => known.host === host.toLowerCase());
}

/** The kind of a host; nothing for one that neither is public nor among the known. */
export function kindOfHost(host: string, known: readonly KnownForgeHost[] = []): ForgeKind | undefined {
  const name = host.toLowerCase();
  return [...PUBLIC_HOSTS, ...known].find((other) => other.host.toLowerCase() === name)?.kind;
}

/** The kind that a saved or given word names. */
export function kindByName(name: string | null | undefined): ForgeKind | undefined {
  return forgeKindSchema.safeParse(name).data;
}

export function hasChangeRequests(kind: string | null | undefined): boolean {
  return kindByName(kind) !== undefined;
}

/** The merges that a project allows. */
export const mergeWaysSchema = z.object({ squash: z.boolean(), rebase: z.boolean(), merge: z.boolean() });
export type MergeWays = z.infer<typeof mergeWaysSchema>;
export type MergeWay = keyof MergeWays;

/** Whether some allowed way leaves each change its own commit. */
export function keepsCommits({ rebase, merge }: MergeWays): boolean {
  return rebase || merge;
}

/** The way in which several changes go in together. */
export function mergeWayFor({ rebase, merge }: MergeWays): 'rebase' | 'merge' | undefined {
  if (rebase) return 'rebase';
  return merge ? 'merge' : undefined;
}

export const forgeCheckStateSchema = z.enum([
  'success',
  'failure',
  'pending',
  'cancelled',
  'skipped',
  'neutral',
]);
export type ForgeCheckState = z.infer<typeof forgeCheckStateSchema>;

/** A project as a host's listing offers it. */
export const forgeProjectSchema = z.object({
  fullName: z.string(),
  /** What a setup clones. */
  cloneUrl: z.string(),
  url: z.string(),
  updatedAt: z.string().nullable(),
  private: z.boolean(),
});
export type ForgeProject = z.infer<typeof forgeProjectSchema>;
