import { hostOfAddress } from '../../shared/forge/forgeOf.ts';
import { WITHOUT_HOOKS } from './appGit.ts';
import { commitAt, git, gitFound } from './gitProcess.ts';
import { settingsOf, valuesOf } from './repoConfig.ts';

/** A project's default branch, with the newest commits that this computer has of it. */
export interface DefaultBranch {
  readonly name: string;
  /** The head of the branch here; null when there is none of that name. */
  readonly local: string | null;
  /** Where the origin's was when it was last asked; null when it never was. */
  readonly fetched: string | null;
}

export type DefaultBranchFetch =
  { readonly fetch: 'fetched' | 'no-origin' } | { readonly fetch: 'failed'; readonly reason: Error };

export interface FetchOptions {
  readonly limitMs: number;
  /**
   * Renews the sign-in to a code host where that is due: git reads only what is saved. Asked before each run that
   * reaches the host.
   */
  readonly freshSignIn?: ((host: string) => Promise<unknown>) | undefined;
}

const ORIGIN = 'refs/remotes/origin/';
const USUAL_NAMES = ['main', 'master'];

/** The origin's default branch; without one "main" or "master", and else what is checked out. */
export async function defaultBranchOf(dir: string): Promise<DefaultBranch> {
  const refs = await refsOf(dir, [`${ORIGIN}HEAD`, ...USUAL_NAMES.flatMap(bothRefs)]);
  const ofOrigin = refs.get(`${ORIGIN}HEAD`)?.leadsTo.slice(ORIGIN.length);
  const name =
    ofOrigin ||
    USUAL_NAMES.find((usual) => bothRefs(usual).some((ref) => refs.has(ref))) ||
    (await gitFound(dir, ['symbolic-ref', '--quiet', '--short', 'HEAD']));
  // No branch at all is checked out.
  if (name === null) return { name: 'HEAD', local: await commitAt(dir, 'HEAD'), fetched: null };
  const found = USUAL_NAMES.includes(name) ? refs : await refsOf(dir, bothRefs(name));
  const [local, fetched] = bothRefs(name).map((ref) => found.get(ref)?.sha ?? null);
  return { name, local: local ?? null, fetched: fetched ?? null };
}

/** Asks the origin which branch is its default one, and for that branch's newest commits. */
export async function fetchDefaultBranch(dir: string, options: FetchOptions): Promise<DefaultBranchFetch> {
  const url = valuesOf(await settingsOf(dir), 'remote.origin.url')[0];
  if (url === undefined) return { fetch: 'no-origin' };
  try {
    const host = hostOfAddress(url);
    if (host !== undefined) await options.freshSignIn?.(host);
    const known = await gitFound(dir, ['symbolic-ref', '--quiet', `${ORIGIN}HEAD`]);
    const name = known?.slice(ORIGIN.length);
    // Both at once: nearly always the answer is the branch that is known already.
    const [told, early] = await Promise.allSettled([
      originsHead(dir, options),
      name === undefined ? undefined : fetchBranch(dir, name, options),
    ]);
    if (told.status === 'rejected') throw told.reason;
    if (told.value === undefined || told.value === name) {
      if (early.status === 'rejected') throw early.reason;
    } else {
      await fetchBranch(dir, told.value, options);
      await git(dir, [...WITHOUT_HOOKS, 'symbolic-ref', `${ORIGIN}HEAD`, `${ORIGIN}${told.value}`]);
    }
    return { fetch: 'fetched' };
  } catch (error) {
    if (error instanceof Error) return { fetch: 'failed', reason: error };
    throw error;
  }
}

/** Nothing for an origin that has no commit yet, or no branch checked out. */
async function originsHead(dir: string, { limitMs }: FetchOptions): Promise<string | undefined> {
  const told = await git(dir, ['ls-remote', '--symref', 'origin', 'HEAD'], { limitMs });
  return /^ref: refs\/heads\/(\S+)\tHEAD$/m.exec(told)?.[1];
}

/** Leaves alone what the person's own commands write, such as the note of the last fetch. */
async function fetchBranch(dir: string, name: string, { limitMs }: FetchOptions): Promise<void> {
  const refs = `+refs/heads/${name}:${ORIGIN}${name}`;
  const quietly = ['--quiet', '--no-write-fetch-head', '--no-auto-maintenance', '--no-recurse-submodules'];
  await git(dir, [...WITHOUT_HOOKS, 'fetch', ...quietly, 'origin', refs], { limitMs });
}

/** The person's branch of a name, then the origin's. */
function bothRefs(name: string): readonly [string, string] {
  return [`refs/heads/${name}`, `${ORIGIN}${name}`];
}

/** Those of the named references that exist, each with its commit and the reference that it stands for, if any. */
async function refsOf(
  dir: string,
  names: readonly string[],
): Promise<ReadonlyMap<string, { readonly sha: string; readonly leadsTo: string }>> {
  const format = '--format=%(refname) %(objectname) %(symref)';
  const lines = (await git(dir, ['for-each-ref', format, '--', ...names])).split('\n');
  return new Map(
    lines.map((line) => {
      const [ref = '', sha = '', leadsTo = ''] = line.split(' ');
      return [ref, { sha, leadsTo }];
    }),
  );
}
