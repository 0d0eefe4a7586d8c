import { relative } from 'node:path';
import { git, gitFields } from '../git/gitProcess.ts';
import { clearManagedOriginPush } from '../git/managedPush.ts';
import { settingsOf, valuesOf, whileWritingConfig } from '../git/repoConfig.ts';
import { preserveWorktreeRemotes } from '../git/taskRemotes.ts';

/**
 * Gives a repository another origin. Pushes that the app had led elsewhere go to the origin again, and the working copies
 * of tasks go on pushing to where they did.
 */
export async function moveOrigin(folder: string, address: string, worktreesDir: string): Promise<void> {
  await clearManagedOriginPush(folder);
  await keepTaskRemotes(folder, worktreesDir);
  const isThere = valuesOf(await settingsOf(folder), 'remote.origin.url').length > 0;
  await whileWritingConfig(folder, () =>
    git(folder, ['remote', isThere ? 'set-url' : 'add', '--', 'origin', address]),
  );
}

/** Has the tasks' working copies go on pushing to where they do now, whatever becomes of the repository's origin. */
export async function keepTaskRemotes(folder: string, worktreesDir: string): Promise<void> {
  const copies = await copiesOf(folder);
  const isTasks = (copy: string) => !relative(worktreesDir, copy).startsWith('..');
  await preserveWorktreeRemotes(
    folder,
    copies.filter((copy) => isTasks(copy.folder)),
  );
}

/** A repository's working copies, the person's own among them, each with the branch that is checked out. */
async function copiesOf(
  folder: string,
): Promise<readonly { readonly folder: string; readonly branch: string }[]> {
  const copies: { folder: string; branch: string }[] = [];
  for (const field of await gitFields(folder, ['worktree', 'list', '--porcelain', '-z'])) {
    const [name, value = ''] = [field.split(' ')[0], field.slice(field.indexOf(' ') + 1)];
    if (name === 'worktree') copies.push({ folder: value, branch: '' });
    const last = copies.at(-1);
    if (name === 'branch' && last) last.branch = value.replace('refs/heads/', '');
  }
  return copies;
}
