import { gitAsApp, WITHOUT_HOOKS } from '../../git/appGit.ts';
import { commitAt, git, gitSays } from '../../git/gitProcess.ts';
import { FailedProgramError } from '../../processes/runProgram.ts';

/** What reaches the project's host ends by then. */
const REMOTE_LIMIT_MS = 10 * 60_000;
const QUIET_FETCH = [
  ...WITHOUT_HOOKS,
  'fetch',
  '--quiet',
  '--no-tags',
  '--no-write-fetch-head',
  '--no-auto-maintenance',
  '--no-recurse-submodules',
];

/** The versions at which the project's host has these branches now; one that it doesn't have is missing. */
export async function branchesAtHost(
  dir: string,
  names: readonly string[],
): Promise<ReadonlyMap<string, string>> {
  const refs = names.map((name) => `refs/heads/${name}`);
  const told = await git(dir, ['ls-remote', '--heads', 'origin', ...refs], { limitMs: REMOTE_LIMIT_MS });
  const lines = told.split('\n').map((line) => line.split('\t'));
  // A name also matches the end of a longer one.
  return new Map(
    lines.flatMap(([sha, ref]) =>
      sha && ref && refs.includes(ref) ? [[ref.slice('refs/heads/'.length), sha] as const] : [],
    ),
  );
}

/** Brings the commits of these branches that the clone doesn't hold yet; it changes no branch of the person's. */
export async function fetchVersions(dir: string, branches: ReadonlyMap<string, string>): Promise<void> {
  const missing = await missingOf(dir, [...branches.values()]);
  const refs = [...branches].flatMap(([branch, head]) => (missing.has(head) ? [`refs/heads/${branch}`] : []));
  if (refs.length > 0) await git(dir, [...QUIET_FETCH, 'origin', ...refs], { limitMs: REMOTE_LIMIT_MS });
}

/** Those of these commits that the clone doesn't hold. */
async function missingOf(dir: string, commits: readonly string[]): Promise<ReadonlySet<string>> {
  const input = commits.map((commit) => `${commit}\n`).join('');
  const known = (await git(dir, ['cat-file', '--batch-check'], { input })).split('\n');
  return new Set(commits.filter((_, index) => known[index]?.endsWith(' missing')));
}

export async function holds(dir: string, commit: string): Promise<boolean> {
  return (await commitAt(dir, commit)) !== null;
}

/** Whether a clone that held only the newest part of the history holds all of it now. */
export async function completeHistory(dir: string): Promise<boolean> {
  if ((await git(dir, ['rev-parse', '--is-shallow-repository'])) !== 'true') return false;
  await git(dir, [...QUIET_FETCH, '--unshallow', 'origin'], { limitMs: REMOTE_LIMIT_MS });
  return true;
}

/** The host takes no such push from this app: trying again changes nothing until somebody has changed its rules. */
export class PushRefused extends Error {
  override readonly name = 'PushRefused';
}

const REFUSED = /\[remote rejected\]|returned error: 403|Permission to \S+ denied/;

/**
 * Moves the batch's branch to a version, from the one where this home last pushed it; without one the branch must be new.
 * A branch that is there already, since an earlier push was never heard of, counts as pushed.
 */
export async function pushBatch(
  dir: string,
  branch: string,
  version: string,
  expected: string | undefined,
): Promise<void> {
  const ref = `refs/heads/${branch}`;
  const lease = `--force-with-lease=${ref}:${expected ?? ''}`;
  try {
    await gitAsApp(dir, ['push', '--quiet', '--no-verify', lease, 'origin', `${version}:${ref}`], {
      limitMs: REMOTE_LIMIT_MS,
    });
  } catch (error) {
    if ((await branchesAtHost(dir, [branch])).get(branch) === version) return;
    const words = error instanceof FailedProgramError ? error.answer.stderr : '';
    if (!REFUSED.test(words)) throw error;
    throw new PushRefused(hostWords(words), { cause: error });
  }
}

/** What the host itself said of a push, without git's marks. */
function hostWords(stderr: string): string {
  const said = [
    ...stderr.matchAll(/^remote: *(\S.*?) *$/gm),
    ...stderr.matchAll(/\[remote rejected\].*\((.+)\)/g),
  ];
  return said.map(([, words]) => words).join(' ') || stderr.trim();
}

/** Removes the batch's branch where it still stands at a version of this home's. */
export async function deleteBatchBranch(dir: string, branch: string, at: string): Promise<void> {
  const ref = `refs/heads/${branch}`;
  await gitAsApp(
    dir,
    ['push', '--quiet', '--no-verify', `--force-with-lease=${ref}:${at}`, 'origin', `:${ref}`],
    {
      limitMs: REMOTE_LIMIT_MS,
    },
  );
}

export function isBuiltOn(dir: string, base: string, head: string): Promise<boolean> {
  return gitSays(dir, ['merge-base', '--is-ancestor', base, head]);
}

const KEPT = 'refs/ambrovex/batches/';

/** Keeps exactly these versions of a project's batches from being cleaned away. A newer clone may lack older ones. */
export async function keepVersions(dir: string, versions: readonly string[]): Promise<void> {
  const kept = await git(dir, ['for-each-ref', '--format=%(refname)', KEPT]);
  const missing = await missingOf(dir, versions);
  const wanted = new Set(versions.flatMap((version) => (missing.has(version) ? [] : [KEPT + version])));
  const there = new Set(kept.split('\n').filter((ref) => ref !== ''));
  const changes = [
    ...[...wanted].filter((ref) => !there.has(ref)).map((ref) => `create ${ref} ${ref.slice(KEPT.length)}`),
    ...[...there].filter((ref) => !wanted.has(ref)).map((ref) => `delete ${ref}`),
  ];
  if (changes.length === 0) return;
  await git(dir, [...WITHOUT_HOOKS, 'update-ref', '--stdin'], { input: `${changes.join('\n')}\n` });
}
