import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { git } from '../git/gitProcess.ts';
import { findCopy } from '../workspace/copyPlaces.ts';
import { deleteWhole } from '../workspace/deleteWhole.ts';
import { workspaceService } from '../workspace/workspaceService.ts';
import { workFolder } from './workFolder.ts';
import { WorkingCopies } from './workingCopies.ts';

/** What stays after a home, besides the note of which one it was. */
const NOTE = 'home.json';

/**
 * Deletes what this computer has of a home that it left: conversations, sign-ins, clones. Working copies with work that never came to the
 * home stay, with the repositories that they hang on, and so does a repository with such commits of its own. Answers their folders.
 */
export async function removeHomesWork(dir: string): Promise<readonly string[]> {
  const folder = workFolder(dir);
  const workspace = workspaceService(folder, { pool: false });
  const copies = new WorkingCopies({ folder, workspace, closing: new AbortController().signal });
  const staying: string[] = [];
  const repositories = new Set<string>();
  for (const task of existsSync(folder.worktreesDir) ? await readdir(folder.worktreesDir) : []) {
    // What can't be read may be the only copy of something.
    const isDone = await copies.retire(task, null).then(
      () => true,
      () => false,
    );
    if (isDone) continue;
    staying.push(join(folder.worktreesDir, task));
    const copy = await findCopy(folder.worktreesDir, task).catch(() => undefined);
    repositories.add(copy?.repoDir ?? folder.repos);
  }
  const clones = existsSync(folder.repos) ? await readdir(folder.repos) : [];
  // A clone that was cut off begins with a dot.
  const whole = clones.filter((name) => !name.startsWith('.')).map((name) => join(folder.repos, name));
  const all = [...whole, folder.defaultWorkspaceDir];
  for (const path of all) {
    if (!existsSync(join(path, '.git')) || repositories.has(path) || !(await holdsStrays(path))) continue;
    staying.push(path);
    repositories.add(path);
  }
  const stays = (path: string) => [...repositories].some((one) => one === path || one.startsWith(`${path}/`));
  await workspace.deletionsSettled();
  if (staying.length === 0) {
    await rm(dir, { recursive: true, force: true });
    return [];
  }
  for (const name of await readdir(dir)) {
    const path = join(dir, name);
    if (name === NOTE || path === folder.worktreesDir || stays(path)) continue;
    await deleteWhole(path);
  }
  for (const name of clones) {
    const path = join(folder.repos, name);
    if (!repositories.has(path) && !repositories.has(folder.repos)) await deleteWhole(path);
  }
  return staying;
}

/** Whether crewmates left commits on branches of their own, or set changes aside, that no task took home. */
async function holdsStrays(repoDir: string): Promise<boolean> {
  const left = ['--exclude=refs/tags/*', '--all'];
  // The home has what each task kept, and where it began.
  const known = ['--remotes', '--glob=refs/ambrovex/*'];
  // The first commit of the repository for work without a project is the app's own.
  const asked = ['rev-list', '--max-count=1', '--min-parents=1', ...left, '--not', ...known];
  return git(repoDir, asked).then(
    (found) => found !== '',
    () => true,
  );
}
