import { readdir, realpath, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { forgeOf, forgePlace } from '../../shared/forge/forgeOf.ts';
import {
  projectsBareRepository,
  projectsCloneFailed,
  projectsCloneSignIn,
  projectsInsideRepository,
} from '../../shared/i18n/messages.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { gitAsApp, STALLS, WITHOUT_HOOKS } from '../git/appGit.ts';
import { commitAt, git, gitAnswer } from '../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../git/naming.ts';
import { settingsOf, valuesOf } from '../git/repoConfig.ts';
import { FailedProgramError } from '../processes/runProgram.ts';

export interface BegunRepository {
  readonly initializedGit?: true;
  readonly createdInitialCommit?: true;
}

/** What git says when a host doesn't know who asks, or hides a repository from whoever that is. */
const NEEDS_SIGN_IN =
  /could not read (?:Username|Password)|Authentication failed|Permission denied|Repository not found|returned error: 40[134]/i;
/** Ends the name of a clone that isn't whole yet. */
const DRAFT = '.ambrovex-clone';

/**
 * Whether a folder is a repository of its own. One whose files belong to a repository further up is refused: made a
 * repository, it would fall out of that one.
 */
export async function isRepository(folder: string): Promise<boolean> {
  const { code, stdout, stderr } = await gitAnswer(folder, ['rev-parse', '--is-inside-work-tree']);
  if (code !== 0) {
    if (stderr.includes('not a git repository')) return false;
    throw new Error(stderr.trim());
  }
  if (stdout.trim() !== 'true') throw new Error(projectsBareRepository({ path: folder }));
  const top = await git(folder, ['rev-parse', '--show-toplevel']);
  if ((await realpath(top)) === (await realpath(folder))) return true;
  if ((await git(folder, ['ls-files', '--', '.'])) === '') return false;
  throw new Error(projectsInsideRepository({ path: folder, repository: top }));
}

/**
 * Gives a folder what tasks need to begin: a repository with a commit. The commit is empty, and the folder's files and
 * what is staged of them stay as they are.
 */
export async function beginRepository(folder: string, rule: NamingRule | null): Promise<BegunRepository> {
  const isNew = !(await isRepository(folder));
  if (isNew) await gitAsApp(folder, ['init', '--quiet', '--template=', '--initial-branch=main']);
  if ((await commitAt(folder, 'HEAD')) !== null) return isNew ? { initializedGit: true } : {};
  const tree = await gitAsApp(folder, ['mktree'], { input: '' });
  const subject = namedSubject('begin the project', rule);
  const first = await gitAsApp(folder, ['commit-tree', '-m', subject, tree]);
  await gitAsApp(folder, ['update-ref', 'HEAD', first, '']);
  return { ...(isNew && { initializedGit: true }), createdInitialCommit: true };
}

/** Where a repository came from, or null for one that is only here. */
export async function originOf(folder: string): Promise<string | null> {
  return valuesOf(await settingsOf(folder), 'remote.origin.url')[0] ?? null;
}

/** Clones an address into a new folder, which is there only once it is whole. */
export async function cloneInto(folder: string, address: string, signal: AbortSignal): Promise<void> {
  const place = join(folder, '..');
  const draft = join(place, `.${basename(folder)}${DRAFT}`);
  // What a clone left that was cut off.
  await rm(draft, { recursive: true, force: true });
  try {
    await git(place, [...WITHOUT_HOOKS, ...STALLS, 'clone', '--quiet', '--', address, draft], { signal });
    await rename(draft, folder);
  } catch (error) {
    await rm(draft, { recursive: true, force: true });
    throw error instanceof FailedProgramError
      ? new Error(whyNotCloned(address, error), { cause: error })
      : error;
  }
}

/** Deletes what clones into a folder left that were cut off. */
export async function clearCutOffClones(place: string): Promise<void> {
  for (const name of (await unlessMissing(readdir(place))) ?? []) {
    if (name.startsWith('.') && name.endsWith(DRAFT))
      await rm(join(place, name), { recursive: true, force: true });
  }
}

/** Whether a folder is a repository that came from this address, by the given way to compare addresses. */
export async function cameFrom(folder: string, isSame: (origin: string) => boolean): Promise<boolean> {
  if ((await unlessMissing(realpath(join(folder, '.git')))) === undefined) return false;
  const origin = await originOf(folder);
  return origin !== null && isSame(origin);
}

function whyNotCloned(address: string, { answer }: FailedProgramError): string {
  const place = forgePlace(forgeOf(address));
  if (place !== null && NEEDS_SIGN_IN.test(answer.stderr)) return projectsCloneSignIn({ place });
  const reason = answer.stderr.trim().replace(/^(?:fatal|error): /gm, '');
  return projectsCloneFailed({ address, reason });
}
