/*
 * Sends reset and purge requests through a whole test core and looks at what they leave in a git
 * project and in the data folder. home() prepares one task with a commit that only its own branch
 * has, and each test supplies the person's answers or an obstacle. A reset here ends with a mark
 * in the stage 'asked' and a noted call of startAgain(); deleting the data folder is left to the
 * next start. Where a reset is refused, the tests check that the worktree still exists and no mark
 * was written.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { git, repositoriesFolder, repository } from '../../../test/standins/gitRepos.ts';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import { markTaskBranch } from '../git/taskRemotes.ts';
import type { FreshAuthentication } from '../host.ts';
import { openDatabase } from '../storage/database.ts';
import { readResetMark } from './resetMark.ts';

const projects = repositoriesFolder();

/** A home with a task that holds work nobody has merged, and a person whose answers the test gives. */
async function home(t: Parameters<typeof testCore>[0], authentication?: FreshAuthentication) {
  // The mark is written beside the data folder, so data lies one level down to keep the mark
  // inside the test's own folder.
  const data = join(testFolder(t), 'data');
  mkdirSync(data);
  const started: string[] = [];
  const core = await testCore(
    t,
    testHost(data, {
      ...(authentication && { freshAuthentication: authentication }),
      reset: { outside: ['password-store'], stores: ['Test Secrets'] },
      // Without this call a reset is refused before anybody is asked; here it only notes that a
      // restart was wanted.
      startAgain: () => void started.push('again'),
    }),
  );
  const { services } = core;
  // The tests share one parent folder, so a random name keeps their projects apart.
  const project = repository(join(projects, `${Math.random()}`));
  const { repo } = await services.repoRegistry.setup({ kind: 'adopt', path: project });
  const { tasks, workspace } = services;
  tasks.create({ id: 'a', title: 'Sail', prompt: '', repoId: repo.id });
  tasks.starts.claimForDispatch('a');
  const copy = await workspace.createTaskWorktree('a', { repoDir: project });
  const { cwd: worktreeDir, branch } = copy;
  tasks.starts.dispatch('a', {
    repoDir: project,
    worktreeDir,
    branch,
    accountId: null,
    assignee: 'crewmate 1',
  });
  await markTaskBranch(project, branch, 'a', { url: 'https://host.test/a/b' });
  // The commit is on the task's branch alone, so it survives the worktree only if the reset saves
  // it in the project.
  writeFileSync(join(worktreeDir, 'new.txt'), 'unmerged\n');
  git(worktreeDir, 'add', '-A');
  git(worktreeDir, 'commit', '-q', '-m', 'Unmerged');
  return { core, data, project, worktreeDir, started };
}

test('nothing is reset unless the computer itself confirms the person', async (t) => {
  let command: string | undefined;
  const { core, data, worktreeDir, started } = await home(t, {
    missing: async () => command,
    confirm: async () => false,
  });
  assert.deepEqual(await core.dispatch('amx:reset:scope', []), { tasks: 1 });
  assert.deepEqual(await core.dispatch('amx:reset:start', []), { outcome: 'kept' });
  // Text from missing() is the command that the refusal names; an empty one gives the general
  // refusal. While it was undefined above, the person could be asked, and said no.
  for (const [missing, words] of [
    ['sudo install policy', /can't ask whether it is you.*sudo install policy/],
    ['', /Nothing was reset/],
  ] as const) {
    command = missing;
    await assert.rejects(core.dispatch('amx:reset:start', []), words);
  }
  assert.deepEqual([existsSync(worktreeDir), readResetMark(data), started], [true, undefined, []]);
});

test('a confirmed reset leaves projects their files, branches and unmerged work, and no trace of the app', async (t) => {
  const asked: string[] = [];
  const confirm: FreshAuthentication['confirm'] = async (act) => {
    asked.push(act);
    return true;
  };
  const { core, data, project, worktreeDir, started } = await home(t, {
    missing: async () => undefined,
    confirm,
  });
  // The person's own branch has to outlast the reset, unlike the worktree and the settings of the
  // task.
  git(project, 'branch', 'mine');
  assert.deepEqual(await core.dispatch('amx:reset:start', []), { outcome: 'restarting' });
  assert.deepEqual([asked, started], [['reset'], ['again']]);
  assert.partialDeepStrictEqual(readResetMark(data), { stage: 'asked', stores: ['Test Secrets'] });
  assert.equal(existsSync(worktreeDir), false);
  assert.equal(git(project, 'log', '-1', '--format=%s', 'refs/ambrovex/kept/a'), 'Unmerged');
  assert.doesNotMatch(git(project, 'config', '--local', '--list'), /ambrovex/);
  // Git prints one line for each working copy, so a single line is the project itself.
  assert.equal(git(project, 'worktree', 'list').split('\n').length, 1);
  assert.match(git(project, 'branch', '--format=%(refname:short)'), /^main\nmine$/m);
  assert.equal(existsSync(join(project, 'README.md')), true);
});

test('a task whose project is missing keeps the reset from its work', async (t) => {
  // The check for missing projects comes before the question, so being asked at all fails the
  // test.
  const confirm = async () => assert.fail('nobody is asked for a reset that can’t be');
  const { core, data, project, worktreeDir } = await home(t, { missing: async () => undefined, confirm });
  renameSync(project, `${project}-unplugged`);
  await assert.rejects(core.dispatch('amx:reset:start', []), (error: Error) =>
    error.message.includes(`${project} is missing`),
  );
  assert.deepEqual([existsSync(worktreeDir), readResetMark(data)], [true, undefined]);
  renameSync(`${project}-unplugged`, project);
});

test('copies that are kept ready for later tasks are no work that a reset would lose', async (t) => {
  const { core, data, project } = await home(t, {
    missing: async () => undefined,
    confirm: async () => true,
  });
  const { workspace } = core.services;
  await workspace.removeTaskWorktree(await workspace.createTaskWorktree('b', { repoDir: project }));
  await workspace.poolSettled();
  // Proves that a spare copy really exists; otherwise the reset below would succeed without
  // showing anything.
  assert.equal(readdirSync(join(data, 'worktree-pool')).length, 1);
  assert.deepEqual(await core.dispatch('amx:reset:start', []), { outcome: 'restarting' });
});

test('work that its project can’t take keeps the app from being reset', async (t) => {
  const { core, data, project, worktreeDir } = await home(t, {
    missing: async () => undefined,
    confirm: async () => true,
  });
  t.mock.method(console, 'error', () => {});
  // Git creates this file itself while it updates the ref, and gives up where it already exists,
  // so the task's work can't be saved.
  const lock = join(project, '.git/refs/ambrovex/kept/a.lock');
  mkdirSync(dirname(lock), { recursive: true });
  writeFileSync(lock, '');
  // The failed save is only logged as a step; the refusal comes afterwards, from the worktree that
  // is still there, and before the mark is written.
  await assert.rejects(core.dispatch('amx:reset:start', []), (error: Error) =>
    error.message.includes(project),
  );
  assert.deepEqual([existsSync(worktreeDir), readResetMark(data)], [true, undefined]);
  rmSync(lock);
  assert.deepEqual(await core.dispatch('amx:reset:start', []), { outcome: 'restarting' });
  assert.equal(git(project, 'log', '-1', '--format=%s', 'refs/ambrovex/kept/a'), 'Unmerged');
});

test('what another data folder works on in the same project goes on', async (t) => {
  const { core, project } = await home(t, { missing: async () => undefined, confirm: async () => true });
  const second = testFolder(t);
  // A database file two levels above a working copy is what marks it as a task's copy, and the
  // reset spares the settings of such a branch.
  openDatabase(second).close();
  const copy = join(second, 'worktrees', 'b');
  git(project, 'worktree', 'add', '-q', '-b', 'second', copy);
  await markTaskBranch(project, 'second', 'b', { url: 'https://host.test/a/b' });
  const settings = () => git(copy, 'config', '--local', '--get-regexp', 'second');
  const before = settings();
  assert.deepEqual(await core.dispatch('amx:reset:start', []), { outcome: 'restarting' });
  assert.equal(settings(), before);
  assert.equal(git(copy, 'branch', '--show-current'), 'second');
});

test('a task that can’t be ended cuts off none whose work is still being saved', async (t) => {
  const { core, project } = await home(t, { missing: async () => undefined, confirm: async () => true });
  const { tasks, supervisor } = core.services;
  // With no project this task has no work to save, so its failure alone is what the reset has to
  // get past.
  tasks.create({ id: 'b', title: 'Stuck', prompt: '', repoId: null });
  t.mock.method(console, 'error', () => {});
  const { ending } = supervisor.members;
  // Bound before the mock replaces it, so that task a still ends the real way.
  const end = ending.end.bind(ending);
  t.mock.method(ending, 'end', async (...[id, close]: Parameters<typeof end>) => {
    if (id === 'b') throw new Error('stuck');
    // Saving takes longer than all that a reset has left to do.
    await delay(500);
    await end(id, close);
  });
  // If dropAll() rejected as soon as b failed, the step would be passed over and the check for
  // left work would meet a's worktree before its work was saved.
  assert.deepEqual(await core.dispatch('amx:reset:start', []), { outcome: 'restarting' });
  assert.equal(git(project, 'log', '-1', '--format=%s', 'refs/ambrovex/kept/a'), 'Unmerged');
});

test('a purge removes every task and what was kept of them', async (t) => {
  const { core, data, project } = await home(t);
  const { services } = core;
  // Laid down by hand, so that there is a conversation on disk for the purge to remove.
  mkdirSync(join(data, 'crewmates', 'a', 'sessions'), { recursive: true });
  writeFileSync(join(data, 'crewmates', 'a', 'sessions', 'said.jsonl'), '{}');
  assert.deepEqual(await core.dispatch('amx:retention:purge', []), { purgedTasks: 1 });
  assert.deepEqual([services.tasks.list(), services.activity.recent()], [[], []]);
  assert.equal(existsSync(join(data, 'crewmates')), false);
  // A purge asks nobody for confirmation, yet unmerged work is saved in the project just as in a
  // reset.
  assert.equal(git(project, 'log', '-1', '--format=%s', 'refs/ambrovex/kept/a'), 'Unmerged');
});
