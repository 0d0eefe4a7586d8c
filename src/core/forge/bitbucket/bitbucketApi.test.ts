import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { BitbucketCloud } from '../../../../test/standins/bitbucket/bitbucketCloud.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { checkRawWrites, type RawWrite } from '../../../../test/suites/rawWrites.ts';
import { apiAnswerText, readApi } from '../api/apiAnswer.ts';
import { takeReleaseFile } from '../files/releaseFile.ts';
import { BitbucketForge } from './bitbucketForge.ts';

const folder = repositoriesFolder();
const OWN = '/repositories/acme/web';

const { api } = new BitbucketForge(
  { kind: 'bitbucket', owner: 'acme', name: 'web', dir: '' },
  {
    token: async () => 'ada@acme.test:ATATT-ada',
    onSignInRejected() {},
    apiBaseUrl: 'https://api.bitbucket.org/2.0',
  },
);

test('a raw request is placed by its project, or refused before it leaves', () => {
  // `%70` is an encoded "p", which has to become a plain letter before the pattern for pipelines
  // is tried. The owner and name match in any case, and the path comes back in the project's own
  // spelling.
  const placed = api.route('post', '/repositories/Acme/WEB/%70ipelines/', 2);
  assert.deepEqual(
    [placed.own, placed.rerun, placed.path, placed.rest],
    [true, true, `${OWN}/pipelines/`, 'pipelines/'],
  );
  // The encoded slash keeps the branch name in one segment; its parts `zw` and `one` are checked
  // separately.
  assert.equal(api.route('GET', `${OWN}/refs/branches/zw%2Fone`, 0).own, true);
  // `acme%2Fweb` is a single segment that decodes to `acme/web`, which isn't the owner `acme`, so
  // the path doesn't count as the project's own.
  for (const path of ['/repositories/acme/other/issues', '/repositories/acme%2Fweb/issues', '/user/emails']) {
    assert.equal(api.route('POST', path, 2).own, false, path);
  }
  // `a%2F..%2Fb` is split at its encoded slashes, so the ".." in the middle is found just like a
  // plain one.
  for (const path of [
    `${OWN}/..`,
    `${OWN}/%2e%2e/other`,
    `${OWN}/a%2F..%2Fb`,
    `${OWN}//issues`,
    'https://x.test',
  ]) {
    assert.throws(() => api.route('GET', path, 0), { failure: 'refused', beforeSend: true }, path);
  }
});

test('no raw write merges, or moves the default branch', async () => {
  // One merge is spelled with a trailing slash, a query, an encoded slash and an encoded letter,
  // because a comparison with the raw text would miss some of these. Writes to `/src` belong here
  // even when they name a task's branch.
  const refused: readonly RawWrite[] = [
    ['POST', '/pullrequests/4/merge'],
    ['POST', '/pullrequests/4/merge/'],
    ['POST', '/pullrequests/4/merge?async=true'],
    ['POST', '/pullrequests/4%2Fmerge'],
    ['POST', '/pullrequests/4/%6Derge'],
    ['POST', '/src', { branch: 'zw/task-1' }],
    ['POST', '/src/?branch=zw/task-1'],
    ['DELETE', '/refs/branches/main'],
    ['DELETE', '/refs%2Fbranches/main/'],
    ['PUT', '', { mainbranch: { name: 'zw/task-1' } }],
    ['PUT', '', { name: 'elsewhere' }],
    ['DELETE', ''],
  ];
  // The word "merge" in a body merges nothing, and a tag that points at `main` doesn't move that
  // branch.
  const sent: readonly RawWrite[] = [
    ['POST', '/pullrequests/4/comments', { content: { raw: '/merge' } }],
    ['PUT', '/pullrequests/4', { description: 'merge' }],
    ['DELETE', '/refs/branches/zw%2Ftask-1'],
    ['POST', '/refs/tags', { name: 'v1', target: { hash: 'main' } }],
  ];
  // A PUT to the repository itself is judged by its fields: `is_private` is the captain's, while
  // `name` and `mainbranch` are refused above.
  const captains: readonly RawWrite[] = [
    ['PUT', '', { is_private: false }],
    ['POST', '/hooks', { url: 'x' }],
    ['POST', '/deploy-keys', { key: 'x' }],
    ['DELETE', '/branch-restrictions/1'],
    ['PUT', '/permissions-config/users/eve', { permission: 'admin' }],
    ['POST', '/commit/abc/statuses/build', { state: 'SUCCESSFUL' }],
    ['POST', '/pullrequests/1/approve'],
  ];
  await checkRawWrites(api, OWN, { refused, sent, captains });
});

test('a crewmate reads page after page, and starts a pipeline whose number is told', async (t) => {
  const bitbucket = await BitbucketCloud.start(t);
  const web = bitbucket.make('acme/web', { members: { ada: 'write' } });
  bitbucket.account('ada', 'ATATT-ada');
  const head = web.tip('main') ?? '';
  // Three statuses at two a page make exactly two pages, so the first must name a next page and
  // the second must not.
  web.builds.set(
    head,
    ['a', 'b', 'c'].map((key) => ({ key, state: 'SUCCESSFUL' })),
  );
  const path = `${OWN}/commit/${head}/statuses?pagelen=2`;
  const text = apiAnswerText(api, await readApi(api, api.route('GET', path, 0)));
  assert.ok(!text.includes('ATATT'));
  const { nextPath } = JSON.parse(text);
  assert.equal(nextPath, `${path}&page=2`);
  assert.equal(JSON.parse(apiAnswerText(api, await api.call('GET', nextPath))).nextPath, undefined);
  const start = api.route('POST', `${OWN}/pipelines/`, 2);
  // Arguments are evaluated from left to right, so the pipeline has its number before `nextId()`
  // takes the following one.
  assert.equal(api.startedRun?.(start, await api.call('POST', start.path, '{}')), bitbucket.nextId() - 1);
});

test('a built file reaches the Downloads, and nothing else', async (t) => {
  const bitbucket = await BitbucketCloud.start(t);
  const web = bitbucket.make('acme/web', { members: { ada: 'write' } });
  bitbucket.account('ada', 'ATATT-ada');
  const copy = join(folder, 'copy');
  mkdirSync(copy, { recursive: true });
  const bytes = 'installer '.repeat(100_000);
  writeFileSync(join(copy, 'Field Notes.dmg'), bytes);
  const send = async (path: string) => {
    const file = await takeReleaseFile(copy, 'Field Notes.dmg');
    const sent = api.sendFile?.(api.route('POST', path, 0), file);
    // A refusal becomes its message here, so the check that the stream is closed runs after a
    // failure as well as after a success.
    const answer = await sent?.catch((error: Error) => error.message);
    assert.ok(file.stream.closed);
    return answer;
  };
  for (const path of [`${OWN}/src`, '/repositories/acme/other/downloads']) {
    assert.match(String(await send(path)), /only to the repository's Downloads/);
  }
  // This has to stand before the successful send, which would add a request of its own.
  assert.deepEqual(bitbucket.requests, []);
  const answer = await send(`${OWN}/downloads`);
  assert.equal(typeof answer === 'object' && answer.status, 201);
  assert.equal(web.downloads.get('Field Notes.dmg')?.toString(), bytes);
});
