/*
 * Checks that making and removing a task's working copy can be broken off at a git command and
 * then simply done again. A child process does the work until it dies, and a fresh service in the
 * test repeats it on the same data folder. What the project's repository looks like is taken
 * before and after, and the two must be equal. The last test puts many starts and removals at once
 * in place of the interruption.
 */
import assert from 'node:assert/strict';
import { chmodSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { dyingGit, type Moment } from '../../../test/standins/dyingGit.ts';
import { git, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { appPathsFor } from '../common/paths.ts';
import { keptRefFor } from './workspace.ts';
import { workspaceService } from './workspaceService.ts';

const folder = repositoriesFolder();
const runUntil = dyingGit(folder);

/** A project with an origin, and what must be the same before and after. */
function project(name: string) {
  const repoDir = repository(join(folder, name), { 'README.md': 'Shop\n', 'src/page.ts': 'one\n' });
  const url = join(folder, `${name}.git`);
  // A bare clone beside the project serves as its origin, so fetches are real but need no network.
  git(folder, 'clone', '-q', '--bare', repoDir, url);
  git(repoDir, 'remote', 'add', 'origin', url);
  git(repoDir, 'fetch', '-q');
  // Records which branch is the origin's default.
  git(repoDir, 'remote', 'set-head', 'origin', '--auto');
  // Each call reads the repository anew. The names of the config files are part of it, so a lock
  // or a temporary file left beside the config shows up as well.
  const standing = () => [
    git(repoDir, 'config', '--local', '--list').split('\n'),
    git(repoDir, 'status', '--porcelain=v2', '--branch'),
    git(repoDir, 'branch', '-avv'),
    git(repoDir, 'worktree', 'list'),
    readdirSync(join(repoDir, '.git')).filter((file) => file.startsWith('config')),
  ];
  return { repoDir, origin: { url }, standing };
}

/**
 * The same id gives the same folder, which is how the process cut short and the service after it
 * meet.
 */
function dataOf(taskId: string) {
  return appPathsFor(join(folder, `data-${taskId}`));
}

/** Does one thing to a task's copy in a process of its own, which ends at the moment. */
async function cutShort(work: string, taskId: string, request: object, moment: Moment): Promise<void> {
  // The values are written into the source as JSON literals, and the module by its resolved
  // address, since a relative one would depend on where the source runs. The work can use
  // workspace, taskId and request by name.
  const source = `
    import { workspaceService } from ${JSON.stringify(import.meta.resolve('./workspaceService.ts'))};
    const [taskId, request] = ${JSON.stringify([taskId, request])};
    const workspace = workspaceService(${JSON.stringify(dataOf(taskId))}, { pool: false });
    ${work}`;
  await runUntil(source, moment);
}

test('a start that is cut short is finished by the next, and leaves nothing half made', async () => {
  const { standing, ...place } = project('starts');
  const before = standing();
  const moments: readonly Moment[] = [
    ['DIE_AFTER', ' fetch '],
    ['DIE_AFTER', ' worktree add '],
    ['DIE_BEFORE', ' config --file '],
  ];
  await Promise.all(
    moments.map(async (moment, number) => {
      const taskId = `start-${number}`;
      const request = { ...place, branch: `fix/${number}` };
      await cutShort('await workspace.createTaskWorktree(taskId, request);', taskId, request, moment);
      const workspace = workspaceService(dataOf(taskId), { pool: false });
      // A copy is made in the trash and moves to its place only when whole, so none may be found
      // yet at any of these moments.
      assert.equal(await workspace.findTaskWorktree(taskId), undefined);
      const copy = await workspace.createTaskWorktree(taskId, request);
      // The exact match rules out changed files and an upstream, as either would add to this
      // output.
      assert.equal(git(copy.cwd, 'status', '--porcelain', '--branch'), `## ${copy.branch}`);
      assert.match(git(copy.cwd, 'config', `branch.${copy.branch}.remote`), /^ambrovex-/);
      await workspace.removeTaskWorktree(copy);
      // Files are deleted in the background, so the trash can be looked at only after this.
      await workspace.deletionsSettled();
      assert.deepEqual(readdirSync(dataOf(taskId).worktreeTrashDir), []);
    }),
  );
  assert.deepEqual(standing(), before);
});

test('a removal that is cut short loses no edit, and the next one finishes it', async () => {
  const { standing, ...request } = project('removals');
  const before = standing();
  const moments: readonly Moment[] = [
    ['DIE_AFTER', ' commit-tree '],
    ['DIE_AFTER', ' update-ref '],
    ['DIE_BEFORE', ' branch -D '],
    ['DIE_AFTER', ' branch -D '],
    ['DIE_AFTER', ' --remove-section '],
  ];
  await Promise.all(
    moments.map(async (moment, place) => {
      const taskId = `removal-${place}`;
      const { acquired, ...copy } = await workspaceService(dataOf(taskId)).createTaskWorktree(
        taskId,
        request,
      );
      // The edit is never committed, and its text is the task's id, so that the work of one task
      // can't pass for another's.
      write(join(copy.cwd, 'edit'), taskId);
      await cutShort('await workspace.removeTaskWorktree(request);', taskId, copy, moment);
      const workspace = workspaceService(dataOf(taskId), { pool: false });
      const { kept } = await workspace.removeTaskWorktree(copy);
      assert.equal(kept, git(request.repoDir, 'rev-parse', keptRefFor(taskId)));
      // Read from the repository by the kept commit, as the copy's folder is gone by then.
      assert.equal(git(request.repoDir, 'show', `${kept}:edit`), taskId);
      await workspace.deletionsSettled();
      const { worktreesDir, worktreeTrashDir } = dataOf(taskId);
      assert.deepEqual([readdirSync(worktreesDir), readdirSync(worktreeTrashDir)], [[], []]);
    }),
  );
  assert.deepEqual(standing(), before);
});

test('twelve starts at once in one repository each get a whole copy, and leave nothing behind', async () => {
  const { standing, ...request } = project('twelve');
  // Each hook fails, so a git command that let one of them stop it would break a start or a
  // removal.
  for (const hook of ['post-checkout', 'pre-commit', 'reference-transaction', 'pre-auto-gc']) {
    write(join(request.repoDir, '.git/hooks', hook), '#!/bin/sh\nexit 1\n');
    chmodSync(join(request.repoDir, '.git/hooks', hook), 0o755);
  }
  const before = standing();
  const workspace = workspaceService(dataOf('twelve'), { pool: false });
  const tasks = Array.from({ length: 12 }, (_, place) => `at-once-${place}`);
  const copies = await Promise.all(tasks.map((task) => workspace.createTaskWorktree(task, request)));
  for (const { cwd, branch, acquired } of copies) {
    // Only a newly made copy says how it was acquired; one found standing would have nothing here.
    assert.equal(acquired?.base.fetch, 'fetched');
    assert.equal(git(cwd, 'status', '--porcelain', '--branch'), `## ${branch}`);
    assert.match(git(cwd, 'config', `branch.${branch}.remote`), /^ambrovex-/);
  }
  await Promise.all(copies.map((copy) => workspace.removeTaskWorktree(copy)));
  assert.deepEqual(standing(), before);
});
