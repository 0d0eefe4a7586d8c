/*
 * Runs the git settings code against real repositories on disk and asks git what came of it:
 * managed push addresses, task remotes, simultaneous config edits and the choice of a default
 * branch. The tests share one folder, in which a project's name makes its paths, so names must
 * differ. Steps within a test build on one another and can't be reordered.
 */
import assert from 'node:assert/strict';
import { linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { commit, git, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { defaultBranchOf, fetchDefaultBranch } from './defaultBranch.ts';
import { clearManagedOriginPush, setManagedOriginPush } from './managedPush.ts';
import { editRepoConfig } from './repoConfig.ts';
import {
  deleteBranch,
  forgetTask,
  markedBranches,
  markTaskBranch,
  preserveWorktreeRemotes,
  taskRemoteName,
} from './taskRemotes.ts';

const folder = repositoriesFolder();
const FORK = 'https://code.example/captain/project.git';

/** A project with an origin on this disk. */
function project(name: string) {
  const origin = join(folder, `${name}.git`);
  const dir = repository(join(folder, name));
  git(folder, 'clone', '-q', '--bare', dir, origin);
  // Adding a remote fetches nothing, so the project knows none of the origin's branches until a
  // test fetches.
  git(dir, 'remote', 'add', 'origin', origin);
  return { dir, origin, config: join(dir, '.git/config') };
}

test('a managed push address is taken back exactly, and one that the person adds stays', async () => {
  const { dir, config } = project('managed');
  // The quotes and the backslash have to survive two kinds of escaping: as JSON in the app's note
  // of what it replaced, and as a quoted git config value.
  git(dir, 'config', '--add', 'remote.origin.pushurl', 'ssh://mine/"quoted"\\path');
  const before = readFileSync(config, 'utf8');
  const pushesTo = () => git(dir, 'config', '--get-all', 'remote.origin.pushurl').split('\n');
  await setManagedOriginPush(dir, FORK);
  const managed = readFileSync(config, 'utf8');
  await setManagedOriginPush(dir, FORK);
  assert.equal(readFileSync(config, 'utf8'), managed);
  assert.deepEqual(pushesTo(), [FORK]);
  assert.equal(git(dir, 'config', 'ambrovex.contributionPush'), FORK);
  await setManagedOriginPush(dir, `${FORK}?moved`);
  git(dir, 'config', '--add', 'remote.origin.pushurl', 'ssh://added');
  await clearManagedOriginPush(dir);
  assert.deepEqual(pushesTo(), ['ssh://mine/"quoted"\\path', 'ssh://added']);
  git(dir, 'config', '--unset', 'remote.origin.pushurl', 'added');
  // The push address now stands in a new section at the file's end, so settings are compared
  // instead of text.
  assert.equal(git(dir, 'config', '--list', '--local'), listed(before));
  await clearManagedOriginPush(dir);
});

function listed(config: string): string {
  const file = join(folder, 'listed');
  writeFileSync(file, config);
  return git(folder, 'config', '--file', file, '--list');
}

test("a push address of the person's other settings stays theirs", async () => {
  const { dir, config } = project('global');
  const before = readFileSync(config, 'utf8');
  write(join(folder, 'more'), '[remote "origin"]\n\tpushurl = ssh://everywhere\n');
  git(dir, 'config', '--global', 'include.path', join(folder, 'more'));
  try {
    await setManagedOriginPush(dir, FORK);
    assert.equal(readFileSync(config, 'utf8'), before);
  } finally {
    git(dir, 'config', '--global', '--unset', 'include.path');
  }
});

test('a task pushes to where it was bound, also under a new name and after the origin has moved', async () => {
  const { dir, origin, config } = project('bound');
  const before = git(dir, 'config', '--list');
  const copy = join(folder, 'bound-copy');
  git(dir, 'worktree', 'add', '-q', '--no-track', '-b', 'zw/task-1', copy, 'main');
  await markTaskBranch(dir, 'zw/task-1', '1', { url: origin });
  const written = readFileSync(config, 'utf8');
  await markTaskBranch(dir, 'zw/task-1', '1', { url: FORK });
  assert.equal(readFileSync(config, 'utf8'), written, 'what a task is bound to never changes');
  // From here a push through origin would fail, so both pushes must take the task's own remote.
  // Its refspec HEAD sends the checked-out branch under its current name, hence two names at one
  // commit.
  git(dir, 'remote', 'set-url', 'origin', join(folder, 'nowhere'));
  const head = commit(copy, { new: '1' });
  git(copy, 'push', '-q');
  git(copy, 'branch', '-m', 'fix/login');
  git(copy, 'push', '-q');
  assert.equal(git(origin, 'rev-parse', 'zw/task-1', 'fix/login'), `${head}\n${head}`);
  assert.deepEqual([...(await markedBranches(dir))], [['fix/login', '1']]);
  git(dir, 'remote', 'set-url', 'origin', origin);
  assert.doesNotMatch(git(dir, 'fetch', '--all'), /ambrovex/);
  await deleteBranch(dir, 'fix/login', head);
  await forgetTask(dir, '1');
  assert.equal(git(copy, 'branch', '--show-current'), 'fix/login', 'a branch that is checked out stays');
  assert.match(git(dir, 'config', 'branch.fix/login.remote'), /^ambrovex-/);
  git(dir, 'worktree', 'remove', '--force', copy);
  // With the copy gone git deletes the branch, and its config section with it. The remote bears a
  // task mark of its own, by which forgetTask still finds it.
  await deleteBranch(dir, 'fix/login', head);
  await forgetTask(dir, '1');
  assert.equal(git(dir, 'config', '--list'), before);
  assert.equal(git(dir, 'branch', '--format=%(refname:short)'), 'main');
});

test('before the origin moves, each copy that has no remote of its own gets one', async () => {
  const { dir, origin } = project('preserved');
  git(dir, 'config', 'remote.origin.pushurl', FORK);
  git(dir, 'remote', 'set-url', '--add', 'origin', 'https://mirror.example/shop.git');
  const copy = join(folder, 'preserved-copy');
  git(dir, 'worktree', 'add', '-q', '-b', 'zw/task-2', copy, 'main');
  await preserveWorktreeRemotes(dir, [
    { folder: join(folder, 'gone'), branch: 'zw/task-3' },
    { folder: copy, branch: '' },
    { folder: copy, branch: 'zw/task-2' },
  ]);
  const remote = git(dir, 'config', 'branch.zw/task-2.remote');
  assert.equal(remote, taskRemoteName('zw/task-2'));
  assert.match(remote, /^ambrovex/);
  assert.equal(git(dir, 'remote', 'get-url', remote), origin);
  assert.equal(git(dir, 'config', `remote.${remote}.pushurl`), FORK);
});

test('edits of one config file at once all hold, also beside git and after a crash', async () => {
  const { dir, config } = project('edits');
  // An edit that died while it held git's lock; no process has such a number.
  const dead = `${config}.ambrovex-99999999`;
  // Draft and lock are one file under two names, as takeLock leaves them. The equal inode number
  // tells the next edit to remove the lock too; otherwise its tries would run out.
  writeFileSync(dead, readFileSync(config));
  linkSync(dead, `${config}.lock`);
  await Promise.all(
    Array.from({ length: 12 }, (_, number) =>
      markTaskBranch(dir, `zw/task-${number}`, String(number), { url: FORK }),
    ),
  );
  assert.equal((await markedBranches(dir)).size, 12);
  let edits = 0;
  // The first pass changes the live config behind the edit's back, so its draft is given up and
  // the edit runs again on a fresh copy, which then holds both settings.
  await editRepoConfig(dir, async (file) => {
    edits += 1;
    if (edits === 1) git(dir, 'config', 'person.setting', 'kept');
    git(dir, 'config', '--file', file, 'app.setting', 'made');
  });
  assert.equal(git(dir, 'config', 'person.setting') + git(dir, 'config', 'app.setting'), 'keptmade');
  // This lock shares no inode with a dead draft, so the edit has to wait: it tries up to 100
  // times, 50 ms apart, and the lock goes after about 100 ms.
  writeFileSync(`${config}.lock`, '');
  const waiting = markTaskBranch(dir, 'zw/late', 'late');
  setTimeout(() => rmSync(`${config}.lock`), 100);
  await waiting;
  assert.equal(git(dir, 'config', 'branch.zw/late.ambrovexTask'), 'late');
});

test("a project's default branch is the origin's, then a usual name, then what is checked out", async () => {
  const { dir, origin } = project('branches');
  const limits = { limitMs: 60_000 };
  const asked: string[] = [];
  // The project hasn't fetched yet, so it can't know of trunk and still answers main.
  git(origin, 'branch', '-m', 'main', 'trunk');
  assert.equal((await defaultBranchOf(dir)).name, 'main');
  assert.deepEqual(await fetchDefaultBranch(dir, limits), { fetch: 'fetched' });
  const sha = git(dir, 'rev-parse', 'HEAD');
  assert.deepEqual(await defaultBranchOf(dir), { name: 'trunk', local: null, fetched: sha });
  git(origin, 'branch', '-m', 'trunk', 'main');
  assert.deepEqual(await fetchDefaultBranch(dir, limits), { fetch: 'fetched' });
  assert.deepEqual(await defaultBranchOf(dir), { name: 'main', local: sha, fetched: sha });
  git(dir, 'remote', 'set-url', 'origin', 'http://127.0.0.1:1/gone.git');
  const freshSignIn = async (host: string) => asked.push(host);
  const failed = await fetchDefaultBranch(dir, { ...limits, freshSignIn });
  assert(failed.fetch === 'failed' && failed.reason.message.includes('unable to access'));
  assert.deepEqual(asked, ['127.0.0.1']);
  // Removing the remote also removes its fetched branches, so once main is renamed below, the
  // checked-out branch decides.
  git(dir, 'remote', 'remove', 'origin');
  assert.deepEqual(await fetchDefaultBranch(dir, limits), { fetch: 'no-origin' });
  git(dir, 'branch', '-m', 'main', 'develop');
  assert.equal((await defaultBranchOf(dir)).name, 'develop');
  git(dir, 'checkout', '-q', '--detach');
  assert.deepEqual(await defaultBranchOf(dir), { name: 'HEAD', local: sha, fetched: null });
});
