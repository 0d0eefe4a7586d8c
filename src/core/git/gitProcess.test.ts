import assert from 'node:assert/strict';
import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { git as asPerson, repositoriesFolder, repository, write } from '../../../test/standins/gitRepos.ts';
import { gitAsApp } from './appGit.ts';
import { resolveBundledGit } from './bundledGit.ts';
import { resolveCommitName, withCommitName } from './commitName.ts';
import { configureBundledGit, git, gitFields, gitFound, gitSays, isGitRepo } from './gitProcess.ts';
import { namedSubject, requireNamed } from './naming.ts';

const folder = repositoriesFolder();

test('a run answers for its own folder, whatever repository the app was started in', async () => {
  const repo = repository(join(folder, 'own'), { ' first name': '1', second: '2' });
  const other = repository(join(folder, 'other'));
  process.env.GIT_DIR = join(other, '.git');
  process.env.GIT_INDEX_FILE = join(other, '.git/index');
  try {
    assert.equal(await git(repo, ['rev-parse', '--is-inside-work-tree']), 'true');
    assert.deepEqual(await gitFields(repo, ['ls-files', '-z']), [' first name', 'second']);
    const index = join(folder, 'empty.index');
    assert.deepEqual(await gitFields(repo, ['ls-files', '-z'], { env: { GIT_INDEX_FILE: index } }), []);
  } finally {
    delete process.env.GIT_DIR;
    delete process.env.GIT_INDEX_FILE;
  }
});

test('a yes, a no and what can not be told are three answers', async () => {
  const repo = repository(join(folder, 'answers'));
  assert.equal(await gitSays(repo, ['show-ref', '--quiet', 'refs/heads/main']), true);
  assert.equal(await gitSays(repo, ['show-ref', '--quiet', 'refs/heads/none']), false);
  assert.equal(await gitFound(repo, ['config', '--get', 'no.such']), null);
  assert.equal(await isGitRepo(repo), true);
  write(join(repo, 'inside/file'), '');
  for (const none of [join(repo, 'inside'), folder]) assert.equal(await isGitRepo(none), false);
  await assert.rejects(
    gitFound(folder, ['rev-parse', '--verify', '--quiet', 'HEAD']),
    /not a git repository/,
  );
});

test('a failure names the command in its first line, then git says why, and no sign-in shows', async () => {
  const repo = repository(join(folder, 'failure'));
  const address = 'http://captain:s3cret@127.0.0.1:1/project.git';
  await assert.rejects(git(repo, ['fetch', address]), (error) => {
    assert(error instanceof Error);
    const [command, ...words] = error.message.split('\n');
    assert.equal(command, `Command failed: git -C ${repo} fetch http://127.0.0.1:1/project.git`);
    assert.match(words.join('\n'), /^fatal: unable to access/);
    assert(!JSON.stringify([error, error.message, error.stack]).includes('s3cret'));
    return true;
  });
});

test("the app's own commits carry its name and ask neither the person's hooks nor their key", async () => {
  const repo = repository(join(folder, 'hooks'));
  for (const hook of ['pre-commit', 'commit-msg', 'post-commit', 'reference-transaction']) {
    write(join(repo, '.git/hooks', hook), `#!/bin/sh\ntouch '${folder}/hook-ran'\nexit 1\n`);
    chmodSync(join(repo, '.git/hooks', hook), 0o755);
  }
  asPerson(repo, 'config', 'commit.gpgSign', 'true');
  asPerson(repo, 'config', 'gpg.program', '/bin/false');
  process.env.GIT_AUTHOR_NAME = 'Somebody';
  try {
    await gitAsApp(repo, ['commit', '--allow-empty', '-m', 'begin']);
  } finally {
    delete process.env.GIT_AUTHOR_NAME;
  }
  assert.equal(asPerson(repo, 'log', '-1', '--format=%an %cn'), 'Ambrovex Ambrovex');
  assert(!existsSync(join(folder, 'hook-ran')));
});

test("a crewmate's commits carry the name that its working copy gives", async () => {
  const repo = repository(join(folder, 'names'));
  asPerson(repo, 'config', 'user.name', 'Captain at Work');
  const name = await resolveCommitName(repo);
  assert.deepEqual(name, { name: 'Captain at Work', email: 'captain@example.test' });
  assert.equal(withCommitName({ GIT_AUTHOR_NAME: 'x', A: '1' }, name).GIT_AUTHOR_NAME, 'Captain at Work');
  asPerson(repo, 'config', 'user.name', '');
  assert.equal((await resolveCommitName(repo)).name, 'Ambrovex');
});

test("the build's own git runs with its own parts, whatever a caller says of them", async () => {
  const resources = join(folder, 'resources');
  const facts = { platform: 'linux', resourcesDir: resources } as const;
  assert.equal(resolveBundledGit(facts, {}), undefined);
  write(join(resources, 'git/bin/git'), '#!/bin/sh\necho "$GIT_EXEC_PATH|$GIT_SSL_CAINFO|$OWN|$3"\n');
  chmodSync(join(resources, 'git/bin/git'), 0o755);
  write(join(resources, 'git/ssl/cacert.pem'), '');
  const parts = join(resources, 'git/libexec/git-core');
  assert.equal(resolveBundledGit(facts, { GIT_SSL_CAINFO: '/mine' })?.env.GIT_SSL_CAINFO, undefined);
  configureBundledGit(resolveBundledGit(facts, {}));
  try {
    const env = { GIT_EXEC_PATH: '/elsewhere', OWN: 'yes' };
    assert.equal(
      await git(folder, ['version'], { env }),
      `${parts}|${resources}/git/ssl/cacert.pem|yes|version`,
    );
  } finally {
    configureBundledGit(undefined);
  }
  assert.match(await git(folder, ['version']), /^git version/);
});

test('names follow the rule in force, and without one are what they are', () => {
  const rule = {
    pattern: '^(feat|fix|chore): \\S',
    message: 'Begin with "fix: ".',
    compose: 'chore: {summary}',
  };
  assert.equal(namedSubject('merge $& 2', rule), 'chore: merge $& 2');
  assert.equal(namedSubject('merge 2', null), 'merge 2');
  assert.equal(requireNamed('fix: ship it', 'title', rule), 'fix: ship it');
  assert.equal(requireNamed('Fix it', 'title', null), 'Fix it');
  assert.throws(() => requireNamed('Fix it', 'title', rule), {
    message: 'The title "Fix it" does not follow the naming runbook. Begin with "fix: ".',
  });
});
