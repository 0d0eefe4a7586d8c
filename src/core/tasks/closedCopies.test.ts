/*
 * Runs the sweep for leftover working copies over two folders, one whose task has no record and
 * one whose task is open: the first must go with its unsaved file kept in git, the second must
 * stay.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { git, repositoriesFolder, repository } from '../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { appPathsFor } from '../common/paths.ts';
import { workspaceService } from '../workspace/workspaceService.ts';
import { ClosedCopies } from './closedCopies.ts';
import { TaskCopies } from './taskCopies.ts';

const projects = repositoriesFolder();

test('a copy that no task owns is saved and goes, and that of a live task stays', async (t) => {
  const paths = appPathsFor(testFolder(t));
  const workspace = workspaceService(paths, { pool: false });
  t.after(() => workspace.deletionsSettled());
  const repoDir = repository(join(projects, 'shop'), { a: 'a' });
  const tasks = new TestTasks();
  // Only 'live' gets a record, so the lookup for 'ghost' finds no task and the sweep counts its
  // folder as left behind.
  tasks.file('live');
  const [ghost, live] = await Promise.all(
    ['ghost', 'live'].map((id) => workspace.createTaskWorktree(id, { repoDir })),
  );
  assert(ghost && live);
  // This file is never committed, so it outlives the folder only if the removal saves the work
  // first.
  writeFileSync(join(ghost.cwd, 'unsaved.txt'), 'work');
  const { worktreesDir } = paths;
  const copies = new ClosedCopies({
    tasks: tasks.service,
    workspace,
    repos: { get: () => undefined },
    taskCopies: new TaskCopies(workspace),
    worktreesDir,
  });
  await copies.removeLeftBehind();
  assert.deepEqual(
    [ghost, live].map(({ cwd }) => existsSync(cwd)),
    [false, true],
  );
  // The folder has gone by now, so the file is read from what the repository keeps for 'ghost'.
  const kept = await workspace.keptHead(repoDir, 'ghost');
  assert.equal(git(repoDir, 'show', `${kept}:unsaved.txt`), 'work');
});
