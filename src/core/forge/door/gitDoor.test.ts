import assert from 'node:assert/strict';
import { execFile, spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { configureGitSignIn } from '../../processes/gitSignIn.ts';
import { hostEnv, withTaskShell } from '../../processes/hostEnv.ts';
import { GitDoors } from './gitDoors.ts';
import { readPushCommands } from './pushCommands.ts';

async function world(t: TestContext) {
  const github = await GitHub.start(t);
  const token = github.account('captain');
  const web = github.make('acme/web', { private: true, members: { captain: 'write' } });
  const folder = testFolder(t);
  // What the app's own git is signed in with stands in the environment of every child.
  const signInDir = join(folder, 'sign-ins');
  mkdirSync(join(signInDir, 'github.com'), { recursive: true });
  writeFileSync(join(signInDir, 'github.com/sign-in.json'), JSON.stringify({ token, login: 'captain' }));
  configureGitSignIn({ askpass: '/nowhere/askpass', signInDir, hosts: ['github.com'] });
  t.after(() => configureGitSignIn({ askpass: '', signInDir, hosts: [] }));
  const doors = new GitDoors({
    settingsFolder: join(folder, 'crew-git'),
    now: Date.now,
    signIns: {
      addressOf: (host) => host,
      gitHosts: () => ['github.com'],
      knownHosts: () => [],
      gitSignIn: async (host) => (host === 'github.com' ? { user: 'captain', token } : undefined),
    },
  });
  t.after(() => doors.close());
  const shell = async (task: string, project: Parameters<GitDoors['shellOf']>[1]) => {
    // The environment is put together once for each shell, so a test that changes process.env has
    // to do so before it asks for one.
    const env = {
      ...withTaskShell(hostEnv(), await doors.shellOf(task, project)),
      GIT_AUTHOR_NAME: 'a',
      GIT_AUTHOR_EMAIL: 'a@b',
    };
    return async (command: string, cwd = folder) => {
      const options = { cwd, env: { ...env, GIT_COMMITTER_NAME: 'a', GIT_COMMITTER_EMAIL: 'a@b' } };
      const run = promisify(execFile)('sh', ['-c', command], options);
      // A command that fails rejects with an error that carries stdout, stderr and code, so it is
      // caught and read like a result. A success has no code, and the default of 0 stands in.
      const {
        stdout,
        stderr,
        code = 0,
      } = (await run.catch((error: { stdout: string; stderr: string; code: number }) => error)) as {
        stdout: string;
        stderr: string;
        code?: number;
      };
      return { code, said: `${stdout}${stderr}` };
    };
  };
  return { github, web, folder, doors, shell, token };
}

test("a crewmate's git pushes its branch, and never the default one", async (t) => {
  const { github, folder, doors, shell, token } = await world(t);
  github.make('acme/other', { private: true, members: { captain: 'write' } });
  const run = await shell('T1', {
    origin: 'https://github.com/acme/web.git',
    defaultBranch: async () => 'main',
  });
  const cloned = await run('git clone -q https://github.com/acme/web.git copy');
  assert.equal(cloned.code, 0, cloned.said);
  const copy = join(folder, 'copy');
  const commit = 'echo more >> notes && git add notes && git commit -qm more';
  const pushed = await run(`${commit} && git push -q origin HEAD:refs/heads/work`, copy);
  assert.equal(pushed.code, 0, pushed.said);
  // The default branch is tried by force, beside a ref that is allowed, by deletion (an empty
  // source), and by both spellings of an ssh address, which meet the door only if git rewrites
  // them first.
  for (const push of [
    'git push --force origin HEAD:main',
    'git push origin HEAD:other HEAD:main',
    'git push origin :main',
    'git push git@github.com:acme/web.git HEAD:main',
    'git push ssh://git@github.com/acme/web.git HEAD:main',
  ]) {
    const { code, said } = await run(push, copy);
    assert.notEqual(code, 0, push);
    assert.match(said, /the default branch moves by the merge card alone/, push);
  }
  const elsewhere = await run('git push https://github.com/acme/other.git HEAD:work', copy);
  assert.match(elsewhere.said, /does not write to github\.com\/acme\/other/);
  // No token stands anywhere that a shell reaches, nor the way that git takes.
  const asked = await run('printf "protocol=https\\nhost=github.com\\n\\n" | git credential fill; env', copy);
  assert.ok(!asked.said.includes(token));
  // `git remote -v` prints addresses after the insteadOf rules. Those lead to a plain http address
  // of the host, and the door's port stands only in the proxy setting, so no local address should
  // show.
  const merged = await run(
    'git fetch -q origin && git merge -q --no-ff -m x origin/work; git log --format=%B; git remote -v',
    copy,
  );
  assert.doesNotMatch(merged.said, /127\.0\.0\.1/);
  doors.withdraw('T1');
  // The shell still holds its key and settings, yet after the withdrawal even a read fails.
  assert.notEqual((await run('git fetch origin', copy)).code, 0);
});

test("the captain's own settings, addresses and old words of the default branch lead no push past the door", async (t) => {
  const { github, folder, shell } = await world(t);
  const home = join(folder, 'home');
  mkdirSync(home);
  // These rules turn https addresses of the host into ssh ones, for fetches and pushes alike. Git
  // follows the longest address that matches, so a rule that names the whole project outranks
  // them.
  const rules = ['insteadOf', 'pushInsteadOf'].map((key) => `\t${key} = https://github.com/\n`).join('');
  writeFileSync(join(home, 'config'), `[url "git@github.com:"]\n${rules}[credential]\n\thelper = store\n`);
  const origin = 'https://captain@github.com/acme/web.git';
  github.make('me/web', { private: true, members: { captain: 'write' } });
  let fork: string | undefined = 'git@github.com:me/web.git';
  // The task is told that the default branch is "old", while the pushes to main below must still
  // be refused: the refusal can't rest on this answer alone.
  const project = { origin, fork: () => fork, defaultBranch: async () => 'old' };
  const first = await shell('T1', project);
  // What a task began earlier goes on with its way to the host.
  await shell('T1', project);
  // With `false` as its ssh program, git can't connect by ssh, so a command that slips past the
  // door fails instead of passing unnoticed.
  const run = (command: string, cwd?: string) =>
    first(`export GIT_CONFIG_GLOBAL=${join(home, 'config')} GIT_SSH_COMMAND=false; ${command}`, cwd);
  const cloned = await run(`git clone -q ${origin} copy`);
  assert.equal(cloned.code, 0, cloned.said);
  const copy = join(folder, 'copy');
  // Random bytes hardly compress, so the pack stays near 3 MB. That is above git's default post
  // buffer of 1 MiB, and git then sends it in chunks instead of as one body of known length.
  const tree = 'head -c 3000000 /dev/urandom > large && git add . && git commit -qm large && git tag v1';
  for (const push of [
    `${tree} && git push origin HEAD:work v1`,
    'git push git@github.com:me/web.git HEAD:work',
  ]) {
    const pushed = await run(push, copy);
    assert.equal(pushed.code, 0, pushed.said);
  }
  github.make('me/later', { private: true, members: { captain: 'write' } });
  const late = 'git push https://github.com/me/later.git HEAD:work';
  // This goes through `first`, without the captain's rules, which would turn the https address
  // into an ssh one wherever no longer rule names the project.
  assert.match((await first(late, copy)).said, /does not write to github\.com\/me\/later/);
  fork = 'https://github.com/me/later.git';
  assert.equal((await first(late, copy)).code, 0, 'a fork that is made while the task is under way');
  // Each ref adds about 120 bytes: two ids of 40 digits, the name and the length. So 1500 of them
  // make a command list of some 180 KB, in which main must be found as surely as in a short one.
  const many = Array.from({ length: 1500 }, (_, index) => `HEAD:refs/heads/branch-of-a-long-name-${index}`);
  for (const push of ['git push origin HEAD:main', `git push origin HEAD:main ${many.join(' ')}`]) {
    assert.match((await run(push, copy)).said, /the default branch moves by the merge card alone/);
  }
  // A host's API takes the same sign-in, where it lies beside git.
  const door = '$(git config http.http://github.com/.proxy)';
  // A shell can read the proxy and the task's key from its own git settings, so curl can take the
  // same way as git. The request reaches the host, but must arrive without the captain's sign-in.
  await run(
    `curl -s -x "${door}" -H "$(git config http.http://github.com/.extraHeader)" http://github.com/api/v3/user`,
  );
  const asked = github.requests.at(-1);
  assert.equal(asked?.asked, 'GET /api/v3/user');
  assert.equal(asked.headers.authorization, undefined);
});

/**
 * Git exits with an error when the extension isn't installed. The steps for large files are then
 * left out, and the rest of their test still runs.
 */
const hasLargeFiles = spawnSync('git', ['lfs', 'version']).status === 0;

test('a host that the captain exempts from every proxy is reached through the door, beside their own settings', async (t) => {
  const { doors, folder, shell } = await world(t);
  // Both spellings are set because the lower-case one is read first, and an inherited value would
  // hide the other. ".github.com" loses its dot and then matches github.com itself, which gives
  // the door's address its exempt suffix.
  const given = { NO_PROXY: 'localhost,.github.com', no_proxy: 'localhost,.github.com' };
  // The door's settings have to be numbered on from this one: a count that began at 0 again would
  // overwrite the alias that `git mine` needs below.
  const settings = {
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: 'alias.mine',
    GIT_CONFIG_VALUE_0: 'rev-parse HEAD',
  };
  const before = { ...process.env };
  t.after(() => {
    for (const name of Object.keys({ ...given, ...settings })) {
      // Assigning undefined to process.env would store the word "undefined", so a name that wasn't
      // set before is deleted.
      if (before[name] === undefined) delete process.env[name];
      else process.env[name] = before[name];
    }
  });
  Object.assign(process.env, given, settings);
  const run = await shell('T1', { origin: 'git@github.com:acme/web.git' });
  const cloned = await run('git clone -q git@github.com:acme/web.git copy');
  assert.equal(cloned.code, 0, cloned.said);
  const copy = join(folder, 'copy');
  const push = 'git commit -q --allow-empty -m more && git push origin HEAD:main';
  assert.match((await run(push, copy)).said, /by the merge card alone/);
  assert.equal((await run('git push -q origin HEAD:work && git mine', copy)).code, 0);
  doors.withdraw('T1');
});

test('large files, parts of other private projects and renamed ones go through the door', async (t) => {
  const { github, web, folder, shell } = await world(t);
  github.make('acme/part', { private: true, members: { captain: 'write' } });
  const run = await shell('T1', { origin: 'https://github.com/acme/web.git' });
  const goes = async (command: string, cwd?: string) => {
    const { code, said } = await run(command, cwd);
    assert.equal(code, 0, `${command}: ${said}`);
    return said;
  };
  await goes('git clone -q https://github.com/acme/web.git copy');
  const copy = join(folder, 'copy');
  // acme/part is neither the task's origin nor a fork of it. Adding it as a submodule only reads
  // it, and that has to work with the captain's access.
  await goes('git submodule add -q https://github.com/acme/part.git part && git commit -qm part', copy);
  if (hasLargeFiles) {
    const made = 'git lfs install --local && git lfs track "*.bin" && head -c 200000 /dev/urandom > a.bin';
    await goes(`${made} && git add . && git commit -qm large`, copy);
  }
  // The copy's origin goes on naming acme/web, so the push that is allowed and the one that is
  // refused both have to hold under the old name.
  web.rename('acme/site');
  await goes('git push -q origin HEAD:work', copy);
  assert.match((await run('git push origin HEAD:main', copy)).said, /by the merge card alone/);
  const cloning = 'git clone -q --recurse-submodules --depth 1 --filter=blob:none --branch work';
  await goes(`${cloning} https://github.com/acme/site.git again && ls again/part/* && git -C again status`);
  if (!hasLargeFiles) return;
  assert.equal(github.largeFiles.kept.size, 1);
  await goes('git lfs install --local && git lfs pull && cmp a.bin ../copy/a.bin', join(folder, 'again'));
});

test("a crewmate commits and merges nothing in the captain's own folder", async (t) => {
  const { folder, shell } = await world(t);
  // The brackets and the star would be read as a pattern in git's includeIf condition. They match
  // this folder only once escaped, as in `own \[1]\*`.
  const own = join(folder, 'own [1]*');
  mkdirSync(own);
  const make = await shell('T0', { origin: null });
  await make('git init -q -b main && echo a > a && git add a && git commit -qm a && git branch side', own);
  await make('git worktree add -q ../work -b work', own);
  const run = await shell('T1', { origin: null, folder: own });
  writeFileSync(join(own, 'b'), 'b');
  // `--no-verify` skips the pre-commit hook, so the refusal can't hang on that hook alone.
  for (const change of ['git add b && git commit -qm b --no-verify', 'git merge -q --no-ff side']) {
    assert.notEqual((await run(change, own)).code, 0, change);
  }
  assert.notEqual((await run(`git -C '${own}' commit -qam b --allow-empty`)).code, 0);
  // This worktree shares the repository of the captain's folder, but has a git directory of its
  // own under `.git/worktrees`. Commits here must work although those in the main folder are
  // refused.
  const work = join(folder, 'work');
  assert.equal((await run('echo c > c && git add c && git commit -qm c && git merge -q side', work)).code, 0);
  assert.equal((await run('git log --format=%s main', own)).said.trim(), 'a');
});

test('what a push moves is read before its pack, and nothing else passes for a push', () => {
  // Git's packet line starts with its length in four hex digits, which count themselves:
  // "merge_request.create" has 20 characters, so it is sent as "0018merge_request.create". "0000"
  // ends a section.
  const line = (text: string) => `${(text.length + 4).toString(16).padStart(4, '0')}${text}`;
  const [zero, one] = ['0'.repeat(40), '1'.repeat(40)];
  // An old id of zeros means that the ref is being created. The capabilities follow the first ref
  // after a NUL.
  const command = `${line(`${zero} ${one} refs/heads/a\0 report-status push-options`)}0000`;
  const whole = `${command}${line('merge_request.create')}0000PACK`;
  assert.deepEqual(readPushCommands(Buffer.from(whole)), {
    refs: ['refs/heads/a'],
    capabilities: ['report-status', 'push-options'],
    options: ['merge_request.create'],
  });
  // The commands announce push-options, but that section hasn't come yet, so there is no answer so
  // far, which differs from "unreadable".
  assert.equal(readPushCommands(Buffer.from(command)), undefined);
  // In turn: a signed push, a pack with no commands before it, ids that aren't 40 hex digits, and
  // a length of 1, which is less than its own four digits.
  for (const other of [
    `${line('push-cert\0 x')}0000`,
    'PACK....',
    `${line('a b refs/heads/a')}0000`,
    '0001',
  ]) {
    assert.equal(readPushCommands(Buffer.from(other)), 'unreadable', other);
  }
});
