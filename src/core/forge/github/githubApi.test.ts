import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { checkRawWrites, type RawWrite } from '../../../../test/suites/rawWrites.ts';
import { apiAnswerText, apiFailureText, readApi } from '../api/apiAnswer.ts';
import type { ForgeApi } from '../api/forgeApi.ts';
import { nextPagePath } from '../api/nextPagePath.ts';
import { ForgeError } from '../failures.ts';
import { GitHubForge } from './githubForge.ts';

repositoriesFolder();

const TOKEN = 'ghp_secret';

/**
 * The project is spelled `Acme/Web` here while the tests ask for `acme/web`, so capitals in a
 * route must come from the project.
 */
function apiOf(apiBaseUrl?: string): ForgeApi {
  const location = { kind: 'github', owner: 'Acme', name: 'Web', dir: '' } as const;
  const options = { token: async () => TOKEN, onSignInRejected() {}, ...(apiBaseUrl && { apiBaseUrl }) };
  return new GitHubForge(location, options).api;
}

test('a raw request is placed by whose it is, and sent in the project’s own spelling', () => {
  const api = apiOf();
  // Each row gives the method, the path typed, the path expected and then the expected marks.
  // `undefined` in third place means that the typed path itself is expected.
  const cases: readonly (readonly [method: string, path: string, ...placed: readonly unknown[]])[] = [
    ['get', '/repos/acme/web/pulls?per_page=50&page=2', '/repos/Acme/Web/pulls?per_page=50&page=2', 'own'],
    ['POST', '/repos/acme/web/issues/1/comments', '/repos/Acme/Web/issues/1/comments', 'own'],
    [
      'POST',
      '/repos/acme/web/actions/runs/7/%72erun',
      '/repos/Acme/Web/actions/runs/7/rerun',
      'own',
      'rerun',
    ],
    ['POST', '/repos/acme/web/actions/runs/7/rerun-failed-jobs', undefined, 'own', 'rerun'],
    ['POST', '/repos/acme/web/actions/jobs/7/rerun', undefined, 'own', 'rerun'],
    ['POST', '/repos/acme/web/actions/runs/7/cancel', undefined, 'own'],
    ['GET', '/repos/acme/web/actions/runs/7/rerun', undefined, 'own'],
    ['POST', '/repos/other/web/actions/runs/7/rerun', undefined],
    ['PATCH', '/repos/other/web/pulls/1', undefined],
    ['POST', '/user/keys', undefined],
    ['GET', '/user/keys', undefined],
    ['GET', '/search/code?q=site+in:name', '/search/code?q=site+in%3Aname'],
    ['GET', '/search/issues?q=why?', '/search/issues?q=why%3F'],
  ];
  for (const [method, path, sent = path, ...marks] of cases) {
    const route = api.route(method, path, 0);
    const told = [...(route.own ? ['own'] : []), ...(route.rerun ? ['rerun'] : [])];
    // Case is ignored because rows without an expected path still hold `acme/web` where the route
    // says `Acme/Web`. The exact spelling is checked once, after the loop.
    const isSent = typeof sent === 'string' && route.path.toLowerCase() === sent.toLowerCase();
    assert.deepEqual(
      [isSent, told, route.write],
      [true, marks, method.toUpperCase() !== 'GET'],
      `${method} ${path}`,
    );
  }
  assert.equal(api.route('GET', '/repos/acme/web/pulls', 0).path, '/repos/Acme/Web/pulls');
});

test('a path that could lead elsewhere is refused, and says why', () => {
  const api = apiOf();
  // Each path maps to a word that its refusal must contain. Encoded forms sit beside plain ones:
  // `%6c` is `l` and `%2e` is a dot, so comparing the raw text would not be enough.
  const cases = {
    'https://evil.test/user': 'relative',
    '//evil.test/user': 'relative',
    '/graphql': 'GraphQL',
    '/graphq%6c?x=1': 'GraphQL',
    '/repos/acme': '/repos/{owner}/{repo}',
    '/repos/acme/web/../../user': '..',
    '/repos/acme/web/%2e%2e/%2E./user': '..',
    '/repos/acme/web/a%2fb': 'encoded',
    '/repos/acme//web': 'empty',
    '/repos/acme/web/pulls#x': 'fragment',
    '/repos/acme/web/pulls?state=open&state=all': 'repeats',
    '/repos/acme/web/pulls?per_page=101': 'per_page',
    '/repos/acme/web/a\\b': 'character',
    '/repos/acme/web/a%00b': 'character',
  };
  for (const [path, word] of Object.entries(cases)) {
    // The right message alone does not pass: `beforeSend` has to be set as well, which marks the
    // failure as coming ahead of the request.
    const refused = (error: unknown) =>
      error instanceof ForgeError && error.beforeSend && error.message.includes(word);
    assert.throws(() => api.route('GET', path, 0), refused, path);
  }
  assert.throws(() => api.route('GET', '/user', 5), /no body/);
  assert.throws(() => api.route('TRACE', '/user', 0), /method/);
});

test('no raw write merges, or moves or deletes the default branch', async () => {
  const api = apiOf();
  // Paths are relative to the project. GitHub writes contents to the default branch when a request
  // names none, so a missing `branch` counts like `main`. Where query and body disagree, `main` in
  // the query is enough for a refusal.
  const refused: readonly RawWrite[] = [
    ['PUT', '/pulls/1/merge'],
    ['PUT', '/pulls/1/%6Derge-async'],
    ['PUT', '/PULLS/1/update-branch'],
    ['PUT', '/contents/a.txt', { message: 'x' }],
    ['PUT', '/contents/a.txt', { branch: 'refs/heads/main' }],
    ['PUT', '/contents/a.txt', { branch: 'heads/main' }],
    ['DELETE', '/contents/a.txt?branch=main', { branch: 'zw/task-1' }],
    ['POST', '/merges', { base: 'main', head: 'zw/task-1' }],
    ['POST', '/merges?base=main', { head: 'zw/task-1' }],
    ['POST', '/merge-upstream', { branch: 'main' }],
    ['POST', '/merge-upstream?branch=main', { branch: 'zw/task-1' }],
    ['PATCH', '/git/refs/heads/main', { sha: 'a', force: true }],
    ['DELETE', '/git/refs/heads/m%61in'],
    ['POST', '/branches/main/rename', { new_name: 'old' }],
    ['POST', '/code-scanning/alerts/1/autofix/commits', { target_ref: 'refs/heads/main' }],
    ['PATCH', '', { default_branch: 'zw/task-1' }],
    ['PATCH', '?default_branch=zw%2Ftask-1', {}],
    ['DELETE', ''],
  ];
  // Near neighbours of the refused rows: `/merges` with `base` and `head` swapped brings `main`
  // into the task branch and leaves `main` as it was.
  const sent: readonly RawWrite[] = [
    ['PUT', '/contents/a.txt', { branch: 'zw/task-1' }],
    ['DELETE', '/git/refs/heads/zw/task-1'],
    ['POST', '/merges', { base: 'zw/task-1', head: 'main' }],
    ['PATCH', '/pulls/1', { title: 'x' }],
    ['POST', '/pulls/1/reviews', { event: 'COMMENT', body: 'x' }],
  ];
  // The body can decide the group: `PATCH` of the project is here with `description` but refused
  // with `default_branch`, and a review is here with `APPROVE` but sent with `COMMENT`.
  const captains: readonly RawWrite[] = [
    ['PATCH', '', { description: 'x' }],
    ['PATCH', '', { private: false }],
    ['POST', '/transfer', { new_owner: 'x' }],
    ['PUT', '/collaborators/eve'],
    ['POST', '/keys', { key: 'x' }],
    ['POST', '/hooks', { config: {} }],
    ['DELETE', '/branches/main/protection'],
    ['DELETE', '/rulesets/1'],
    ['PUT', '/actions/secrets/KEY', { encrypted_value: 'x' }],
    ['POST', '/statuses/abc', { state: 'success' }],
    ['POST', '/pulls/1/reviews', { event: 'APPROVE' }],
  ];
  await checkRawWrites(api, '/repos/acme/web', { refused, sent, captains });
});

test('the next page is a path on the API, or none', () => {
  // The address under test sits between `prev` and `last`, so it has to be picked by its `rel` and
  // not by its position.
  const next = (address: string, base = 'https://api.github.com') =>
    nextPagePath(
      `<https://x.test/1>; rel="prev", <${address}>; rel="next", <https://x.test/9>; rel="last"`,
      base,
    );
  const server = 'https://code.acme.test/api/v3';
  assert.equal(next('https://api.github.com/repositories/1/pulls?page=2'), '/repositories/1/pulls?page=2');
  assert.equal(next('https://api.github.com/graphql?page=2'), null);
  assert.equal(next('https://evil.test/user?page=2'), null);
  assert.equal(next(`${server}/user/repos?page=2`, server), '/user/repos?page=2');
  assert.equal(next('https://code.acme.test/user/repos?page=2', server), null);
  // The base has to end at a path boundary: `/api/v3x` begins with the same characters as
  // `/api/v3` but is another path.
  assert.equal(next(`${server}x/user/repos?page=2`, server), null);
  assert.equal(
    nextPagePath('<https://api.github.com/user?page=2>; rel="last"', 'https://api.github.com'),
    null,
  );
  assert.equal(nextPagePath(null, server), null);
});

test('a crewmate reads an answer whole, in parts that fit, and without a credential in it', async (t) => {
  const github = await GitHub.start(t);
  github.account('ada', TOKEN);
  github.make('Acme/Web', { private: true, members: { ada: 'write' } });
  const api = apiOf();
  const read = async (path: string) => {
    const text = apiAnswerText(api, await readApi(api, api.route('GET', path, 0)));
    assert.ok(!text.includes(TOKEN));
    return JSON.parse(text);
  };
  const project = await read('/repos/acme/web');
  assert.deepEqual([project.status, project.ok, project.body.full_name], [200, true, 'Acme/Web']);
  assert.ok(
    project.requestId && project.note.includes('temp_clone_token') && !('temp_clone_token' in project.body),
  );
  assert.deepEqual((await read('/repos/acme/none')).ok, false);

  // Each `words` has 10,000 characters, a quarter of them quotes that JSON escapes, so an item
  // takes about 12,500 bytes and fifty take about 625,000, well over 256 KiB. Its brackets and
  // quotes also look like JSON structure inside a string.
  const items = Array.from({ length: 200 }, (_, id) => ({ id, words: '"],{'.repeat(2_500) }));
  // Builds a handler that reads `per_page` and `page` from the request just received, so it can
  // serve whatever page size the reader falls back to. `list` wraps the slice in the endpoint's
  // shape.
  const page = (list: (items: readonly object[]) => unknown) => () => {
    const query = new URL(`http://x${github.requests.at(-1)?.asked.split(' ')[1]}`).searchParams;
    const [length, number] = [Number(query.get('per_page') ?? 30), Number(query.get('page') ?? 1)];
    return { status: 200, body: list(items.slice((number - 1) * length, number * length)) };
  };
  const before = github.requests.length;
  for (let time = 0; time < 2; time += 1)
    github.meet(
      /runs/,
      page((workflow_runs) => ({ total_count: 200, workflow_runs })),
    );
  const { body } = await read('/repos/acme/web/actions/runs?per_page=50&page=2');
  // Page 2 of 50 starts at id 50. With ten to a page the same start is page 6, as (6 - 1) * 10 =
  // 50, so a smaller page must not shift where the answer begins.
  assert.equal(body.workflow_runs[0].id, 50);
  assert.equal(body.workflow_runs.length, 10);
  assert.equal(github.requests.length, before + 2);

  // Answers that smaller pages cannot help, with the number of requests spent finding out. The
  // first answer settles an object or one oversized item; a list that ignores `per_page` shows
  // itself only on the second.
  const refusals: readonly (readonly [body: unknown, requests: number, words: RegExp])[] = [
    [{ url: 'x', base: {}, files: items }, 1, /not a list/],
    [[{ words: 'x'.repeat(300_000) }], 1, /first item alone/],
    [items, 2, /per_page does not page it/],
  ];
  for (const [answer, requests, words] of refusals) {
    const asked = github.requests.length;
    for (let time = 0; time < requests; time += 1)
      github.meet(/stats/, () => ({ status: 200, body: answer }));
    const error = await read('/repos/acme/web/stats').catch((refused: unknown) => refused);
    assert.ok(error instanceof ForgeError);
    assert.match(
      apiFailureText(api, error),
      /^Cannot call GitHub \(refused\): The answer exceeds the 256 KiB/,
    );
    assert.match(error.message, words);
    assert.equal(github.requests.length, asked + requests);
  }
  // The pattern meets whatever path comes, and the redirect has to end in an error instead of
  // being followed to the other host.
  github.meet(/./, () => ({ status: 302, headers: { location: 'https://evil.test' } }));
  await assert.rejects(read('/repos/acme/web/actions/jobs/1/logs'), /redirect/);
});
