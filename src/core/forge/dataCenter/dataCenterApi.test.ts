import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { DataCenter } from '../../../../test/standins/bitbucket/dataCenter.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { checkRawWrites, type RawWrite } from '../../../../test/suites/rawWrites.ts';
import { apiAnswerText } from '../api/apiAnswer.ts';
import { takeReleaseFile } from '../files/releaseFile.ts';
import { DataCenterForge } from './dataCenterForge.ts';

const folder = repositoriesFolder();
const OWN = '/rest/api/latest/projects/SHOP/repos/web';

/**
 * The owner `scm/shop` is the project that API paths call `SHOP`, as `OWN` has it.
 */
const { api, workflows } = new DataCenterForge(
  { kind: 'bitbucket', host: 'bits.acme.test', owner: 'scm/shop', name: 'web', dir: '' },
  { token: async () => 'BBDC-ada', onSignInRejected() {}, serverUrl: 'https://bits.acme.test' },
);

test('no raw write merges, or moves the default branch, through any part of the API', async () => {
  // Only the first `api` is replaced, so `git` gives `/rest/git/latest/projects/SHOP/repos/web`.
  const part = (name: string) => OWN.replace('api', name);
  // The merge comes in several spellings, with another version, other letter case, a `;` parameter
  // or an ending, and each has to be recognised. Committing a file through `browse`, or moving the
  // project, is refused as well.
  const refused: readonly RawWrite[] = [
    ['POST', `${OWN}/pull-requests/4/merge?version=1`],
    ['POST', '/rest/api/1.0/projects/shop/repos/Web/pull-requests/4/merge'],
    ['POST', `${OWN}/pull-requests/4/merge;now=1`],
    ['POST', `${OWN}/pull-requests/4/merge.json`],
    ['POST', `${OWN}/pull-requests/4/auto-merge`],
    ['POST', `${OWN}/pull-requests/4/comments/2/apply-suggestion`],
    ['POST', `${part('git')}/pull-requests/4/rebase`],
    ['PUT', `${OWN}/default-branch`, { id: 'refs/heads/zw/task-1' }],
    ['PUT', `${OWN}/branches/default`, { id: 'refs/heads/zw/task-1' }],
    ['PUT', `${OWN}/browse/page.html`, { content: 'x' }],
    ['DELETE', `${part('branch-utils')}/branches`, { name: 'refs/heads/main' }],
    ['PUT', OWN, { project: { key: 'EVE' } }],
    ['DELETE', OWN],
  ];
  // Deleting a branch is decided by the name in the body: `main` is refused above, the task's
  // branch goes through. The word "merge" in a comment's text means nothing.
  const sent: readonly RawWrite[] = [
    ['POST', `${OWN}/pull-requests/4/comments`, { text: 'merge' }],
    ['DELETE', `${part('branch-utils')}/branches`, { name: 'refs/heads/zw/task-1' }],
    ['POST', `${part('git')}/tags`, { name: 'v1' }],
  ];
  // The body decides here too: the same `PUT` on the repository waits for the captain with
  // `public`, but is refused with `project`.
  const captains: readonly RawWrite[] = [
    ['PUT', OWN, { public: true }],
    ['POST', `${OWN}/webhooks`, { url: 'x' }],
    ['PUT', `${OWN}/permissions/users?name=eve&permission=REPO_ADMIN`],
    ['POST', `${OWN}/pull-requests/1/approve`],
    ['PUT', `${OWN}/pull-requests/1/participants/captain`, { status: 'APPROVED' }],
  ];
  await checkRawWrites(api, '', { refused, sent, captains });
  // What the grammar doesn't know is not the task's own, and waits for the captain.
  for (const path of [
    `${part('sync')}/synchronize`,
    '/rest/api/latest/projects/SHOP/repos/other',
    '/rest/x',
  ]) {
    assert.equal(api.route('POST', path, 2).own, false, path);
  }
  // A path outside `/rest`, or one that climbs with `..`, is refused even for reading, and before
  // anything is sent.
  for (const path of ['/projects/SHOP/repos/web', `${OWN}/..`]) {
    assert.throws(() => api.route('GET', path, 0), { failure: 'refused', beforeSend: true }, path);
  }
});

test('a crewmate reads from offset to offset, and is told where runs and files are', async (t) => {
  const server = await DataCenter.start(t);
  const web = server.make('scm/shop/web', { members: { ada: 'write' } });
  server.account('ada', 'BBDC-ada');
  web.push('one', { a: '1' });
  web.push('two', { a: '2' });
  const read = async (path: string) => {
    const text = apiAnswerText(api, await api.call('GET', api.route('GET', path, 0).path));
    // The token must not show up in the text that a crewmate is given.
    assert.ok(!text.includes('BBDC'));
    return JSON.parse(text);
  };
  const { nextPath } = await read(`${OWN}/branches?limit=2`);
  // The next path keeps the limit and adds the offset: two branches were read, so it starts at 2.
  // The page after that is the last and names no next one.
  assert.equal(nextPath, `${OWN}/branches?limit=2&start=2`);
  assert.equal((await read(nextPath)).nextPath, undefined);
  // The count is taken here so that the end of the test can show that none of the four refusals
  // asked the server anything.
  const asked = server.requests.length;
  const words = /keeps no runs, logs or release files of its own.*each one's link names where to read it/;
  await assert.rejects(workflows.run(1), words);
  await assert.rejects(workflows.jobLog(1, 2, 50), words);
  await assert.rejects(workflows.artifact(1, 2, 'parts'), words);
  writeFileSync(join(folder, 'built.zip'), 'x');
  const file = await takeReleaseFile(folder, 'built.zip');
  // `sendFile` is optional on the API, so its absence fails the test instead of passing unnoticed.
  await assert.rejects(
    api.sendFile?.(api.route('POST', `${OWN}/downloads`, 0), file) ?? assert.fail(),
    words,
  );
  // The file's stream is closed although nothing was uploaded, so a refusal leaves no open file
  // behind.
  assert.deepEqual([file.stream.closed, server.requests.length], [true, asked]);
});
