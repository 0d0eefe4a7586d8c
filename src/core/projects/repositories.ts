import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { projectsBareRepository, projectsInsideRepository } from '../../shared/i18n/messages.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { gitAsApp } from '../git/appGit.ts';
import { commitAt, git, gitAnswer } from '../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../git/naming.ts';
import { settingsOf, valuesOf } from '../git/repoConfig.ts';

export interface BegunRepository {
  readonly initializedGit?: true;
  readonly createdInitialCommit?: true;
}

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

/** Whether a folder is a repository that came from this address, by the given way to compare addresses. */
export async function cameFrom(folder: string, isSame: (origin: string) => boolean): Promise<boolean> {
  if ((await unlessMissing(realpath(join(folder, '.git')))) === undefined) return false;
  const origin = await originOf(folder);
  return origin !== null && isSame(origin);
}
