import { relative } from 'node:path';
import { copiesOf } from '../git/copiesOf.ts';
import { git } from '../git/gitProcess.ts';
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
