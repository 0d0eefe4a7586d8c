import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { git } from '../../../src/core/git/gitProcess.ts';
import { configureGitSignIn } from '../../../src/core/processes/gitSignIn.ts';
import { commit, repositoriesFolder } from '../gitRepos.ts';
import { GitHub } from './github.ts';

const folder = repositoriesFolder();

test('git reaches the stand-in as the public GitHub, and a private project with the saved sign-in alone', async (t) => {
  const github = await GitHub.start(t);
  const web = github.make('acme/web', { private: true, members: { ada: 'write', bob: 'read' } });
  const signIns = join(folder, 'signIns');
  const signInAs = (login: string) => {
    mkdirSync(join(signIns, 'github.com'), { recursive: true });
    const signIn = { token: github.account(login), login };
    writeFileSync(join(signIns, 'github.com/sign-in.json'), JSON.stringify(signIn));
  };
  configureGitSignIn({
    askpass: join(import.meta.dirname, '../../../resources/git-askpass'),
    signInDir: signIns,
    hosts: ['github.com'],
  });
  const clone = (name: string) => git(folder, ['clone', '-q', 'https://github.com/acme/web.git', name]);

  await assert.rejects(clone('signed-out'), /could not read Username|terminal prompts disabled/);
  signInAs('eve');
  // eve has an account but is no member, so the project seems not to exist; bob, who may read,
  // gets a 403 for his push instead.
  await assert.rejects(clone('stranger'), /not found/);
  signInAs('bob');
  await clone('web');
  const work = join(folder, 'web');
  const head = commit(work, { 'large.txt': 'words '.repeat(400_000) });
  await assert.rejects(git(work, ['push', '-q', 'origin', 'HEAD:zw/task-1']), /403/);
  signInAs('ada');
  // The first push is expected to fail on this, and the same push right after it to succeed.
  github.meet(/git-receive-pack/, () => undefined);
  await assert.rejects(git(work, ['push', '-q', 'origin', 'HEAD:zw/task-1']));
  await git(work, ['push', '-q', 'origin', 'HEAD:zw/task-1']);
  assert.equal(web.tip('zw/task-1'), head);
});
