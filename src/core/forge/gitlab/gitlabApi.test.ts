import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { GitLab } from '../../../../test/standins/gitlab/gitlab.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { checkRawWrites, type RawWrite } from '../../../../test/suites/rawWrites.ts';
import { apiAnswerText, readApi } from '../api/apiAnswer.ts';
import { takeReleaseFile } from '../files/releaseFile.ts';
import { nextGitLabPagePath, parseGitLabApiRequest } from './gitlabApi.ts';
import { GitLabForge } from './gitlabForge.ts';

const folder = repositoriesFolder();
const PROJECT = 'group/sub/field-notes';
/**
 * The same project as one path segment: its slashes are encoded, or they would split the name into
 * three segments.
 */
const OWN = '/projects/group%2Fsub%2Ffield-notes';

async function world(t: TestContext) {
  const gitlab = await GitLab.start(t);
  const notes = gitlab.make(PROJECT, { members: { ada: 'write' } });
  const key = gitlab.account('ada', 'glpat-of-ada');
  const { api } = new GitLabForge(
    { kind: 'gitlab', owner: 'group/sub', name: 'field-notes', dir: '' },
    { token: async () => key, onSignInRejected() {}, apiBaseUrl: 'https://gitlab.com/api/v4' },
  );
  return { gitlab, notes, api };
}

test('a raw request is placed by the one spelling of its project, or refused before it leaves', () => {
  // Leaving out the bytes passes undefined, which the parser's default turns into 0, a request
  // without a body.
  const place = (method: string, path: string, bytes?: number) =>
    parseGitLabApiRequest(method, path, PROJECT, bytes);
  const request = place('get', `${OWN}/merge_requests?state=opened`);
  assert.deepEqual(
    [request.method, request.write, request.own, request.rest, request.path],
    ['GET', false, true, 'merge_requests', `${OWN}/merge_requests?state=opened`],
  );
  // Lower-case escapes and other capitals still name this project, since the decoded name is
  // compared without regard to case. The path is then rebuilt from the full name, so one project
  // doesn't go by two spellings.
  const otherwise = '/projects/group%2fsub%2FField-Notes/merge_requests/4/notes';
  assert.equal(place('POST', otherwise).path, `${OWN}/merge_requests/4/notes`);
  assert.equal(place('GET', `${OWN}/repository/files/a%2Fb.txt?ref=zw%2Fone`).own, true);

  // Each word is a part of the expected message, so a row fails when its path is refused for
  // another reason. The last value is a body's size: two bytes are enough to refuse a GET.
  const refused: readonly (readonly [method: string, path: string, word: string, bytes?: number])[] = [
    ['GET', 'https://gitlab.com/api/v4/user', 'relative'],
    ['GET', `${OWN}#x`, 'fragment'],
    ['GET', '/projects?search=a&search=b', 'repeats'],
    ['GET', '/projects?per_page=101', 'per_page'],
    ['GET', '/user', 'no body', 2],
    ['POST', '/graphql', 'GraphQL'],
    ['GET', '/projects/acme%2F..%2F..%2Fuser/keys', '".."'],
    ['GET', '/projects/acme%2Fsite/../../user', '".."'],
    ['GET', '/projects/acme%2F%2Fsite', 'empty'],
    ['GET', '/projects/acme%2E%2E/issues', 'encoded'],
    ['GET', '/projects/acme%5Csite', 'encoded'],
    ['GET', '/projects/acme%00', 'encoded'],
    ['GET', '/projects/acme%252Fsite', 'encoded'],
    // Behind the project these would leave it.
    ['POST', `${OWN}/%2e%2e/other/issues`, '".."'],
    ['POST', `${OWN}/%2E./other/issues`, '".."'],
    ['POST', `${OWN}/issues\\..\\..\\other`, 'no path takes'],
    ['POST', `${OWN}/issues%5c..%5cother`, 'encoded'],
    ['PUT', `${OWN}/repository/files/%2e%2e%2f%2e%2e%2fmerge`, '".."'],
  ];
  for (const [method, path, word, bytes] of refused) {
    // The check has to return true to pass. Besides the word it wants beforeSend, which tells the
    // caller that nothing went out; the path is the message that names a failing row.
    assert.throws(
      () => place(method, path, bytes),
      (error: Error) => error.message.includes(word) && 'beforeSend' in error && error.beforeSend === true,
      `${method} ${path}`,
    );
  }
  // These are placed and not refused, even for DELETE, but not as the task's own. A project given
  // by number counts as another one, because "7" is compared with the full name.
  for (const path of ['/user', '/groups/acme/variables', '/application/settings', '/projects/7/issues']) {
    const placed = [place('GET', path), place('DELETE', path)];
    assert.deepEqual(
      placed.map(({ own }) => own),
      [false, false],
    );
    assert.equal(placed[0]?.path, path);
  }
  const rerun = (method: string, rest: string) => place(method, `${OWN}/${rest}`).rerun;
  assert.ok(['jobs/7/retry', 'jobs/7/play', 'pipelines/9/retry'].every((rest) => rerun('POST', rest)));
  // A cancel isn't among the paths that rerun, and a GET of a retry path fails on its method.
  assert.deepEqual([rerun('POST', 'pipelines/9/cancel'), rerun('GET', 'jobs/7/retry')], [false, false]);
  // Without a project's name nothing can be the task's own, not even a path that would match
  // otherwise.
  assert.equal(parseGitLabApiRequest('POST', `${OWN}/jobs/7/retry`, undefined).own, false);
});

test('the next page is a path on the API, with the project in its one spelling', () => {
  const base = 'https://git.acme.test/api/v4';
  const next = (address: string) => nextGitLabPagePath(`<${address}>; rel="next"`, base, PROJECT);
  assert.equal(next(`${base}/projects?page=2`), '/projects?page=2');
  // The project's segment is respelled, while the encoded slash in the query stays as GitLab sent
  // it.
  assert.equal(
    next(`${base}/projects/group%2fsub%2fField-Notes/issues?id=group%2Fsub&page=2&per_page=20`),
    `${OWN}/issues?id=group%2Fsub&page=2&per_page=20`,
  );
  // The host is right here but the path lies outside the API's base; the next case has the right
  // path on another host. Neither may be followed.
  assert.equal(next('https://git.acme.test/projects?page=2'), null);
  assert.equal(next('https://evil.test/api/v4/projects?page=2'), null);
  assert.equal(nextGitLabPagePath(null, base, PROJECT), null);
});

test('no raw write merges, by words or by path, or moves the default branch', async () => {
  const { api } = new GitLabForge(
    { kind: 'gitlab', owner: 'group/sub', name: 'field-notes', dir: '' },
    { token: async () => 'key', onSignInRejected() {}, apiBaseUrl: 'https://gitlab.com/api/v4' },
  );
  // The paths stand behind the project's, so an empty one is the project itself. An encoded
  // letter, a ".json" ending, capitals or a Windows line break must not hide a merge, and a branch
  // in the query counts though the body names another.
  const refused: readonly RawWrite[] = [
    ['PUT', '/merge_requests/4/merge'],
    ['PUT', '/merge_requests/4/merge.json'],
    ['PUT', '/merge_requests/4/%6Derge'],
    ['PUT', '/merge_requests/4/rebase'],
    ['POST', '/merge_trains/merge_requests/4'],
    ['POST', '/merge_requests/4/notes', { body: 'Looks good.\n/merge' }],
    ['POST', '/merge_requests/4/notes?body=%2Fmerge'],
    ['POST', '/merge_requests/4/discussions/a/notes', { body: '/MERGE now' }],
    ['POST', '/merge_requests/4/draft_notes', { note: '/ship' }],
    ['POST', '/merge_requests', { description: '/merge', source_branch: 'a' }],
    ['PUT', '/merge_requests/4', { description: 'x\r\n/merge\r\n' }],
    ['POST', '/repository/commits', { branch: 'main', actions: [] }],
    ['POST', '/repository/commits/a/cherry_pick', { branch: 'refs/heads/main' }],
    ['PUT', '/repository/files/a%2Fb.txt?branch=main', { branch: 'zw/task-1' }],
    ['DELETE', '/repository/files/a.txt', {}],
    ['POST', '/repository/changelog', { version: '1.0.0' }],
    ['PUT', '/repository/submodules/lib', { branch: 'main' }],
    ['DELETE', '/repository/branches/main'],
    ['DELETE', '/repository/branches/main.json'],
    ['PUT', '', { default_branch: 'zw/task-1' }],
    ['PUT', '?mirror=true', { import_url: 'https://evil.test' }],
    ['POST', '/mirror/pull'],
    ['PUT', '/transfer', { namespace: 'eve' }],
    ['DELETE', ''],
  ];
  // A command counts at the start of a line and as a whole word: "/merge" in mid-sentence and
  // "/merger" on its own line both pass. Tagging from main is let through as well, since it
  // doesn't move the branch.
  const sent: readonly RawWrite[] = [
    ['POST', '/merge_requests/4/notes', { body: 'Please /merge it; see /merge/requests\n/merger' }],
    ['POST', '/issues/4/notes', { body: '/close' }],
    ['POST', '/repository/commits', { branch: 'zw/task-1', actions: [] }],
    ['POST', '/repository/commits/a/comments', { note: 'Nice' }],
    ['DELETE', '/repository/branches/zw%2Ftask-1'],
    ['POST', '/repository/tags', { tag_name: 'v1', ref: 'main' }],
  ];
  const captains: readonly RawWrite[] = [
    ['PUT', '', { visibility: 'public' }],
    ['POST', '/archive'],
    ['POST', '/members', { user_id: 1 }],
    ['POST', '/deploy_keys', { key: 'x' }],
    ['POST', '/hooks', { url: 'x' }],
    ['DELETE', '/protected_branches/main'],
    ['POST', '/variables', { key: 'x' }],
    ['POST', '/statuses/abc', { state: 'success' }],
    ['POST', '/merge_requests/1/approve'],
    ['POST', '/merge_requests/1/notes', { body: 'Fine.\n/approve' }],
  ];
  await checkRawWrites(api, OWN, { refused, sent, captains });
});

test("a crewmate reads GitLab's answer without a key in it", async (t) => {
  const { gitlab, notes, api } = await world(t);
  // Raises the role that the helper gave, before the first read.
  notes.members.set('ada', 'admin');
  const read = async (path: string) => {
    // Routes, reads and writes out the answer as a crewmate would get it; the key is looked for in
    // the whole text, at each read.
    const text = apiAnswerText(api, await readApi(api, api.route('GET', path, 0)));
    assert.ok(!text.includes('glpat-of-ada'));
    return JSON.parse(text);
  };
  const project = await read(OWN);
  assert.deepEqual([project.status, project.ok, project.rateLimit.remaining], [200, true, 1999]);
  // The field is taken out of the body, and the note names it, so that the reader knows something
  // was left out.
  assert.ok(
    project.requestId && project.note.includes('runners_token') && !('runners_token' in project.body),
  );
  // A 404 comes back as an answer and doesn't throw. The array is filled from left to right, so
  // the count is taken after this second read and is 2.
  assert.deepEqual([(await read(`${OWN}/merge_requests/9`)).status, gitlab.requests.length], [404, 2]);
  // Three pipelines at two a page leave one over, which makes GitLab name a second page.
  for (let count = 0; count < 3; count += 1) {
    notes.pipelines.push({
      id: count + 1,
      sha: 'a',
      ref: 'main',
      source: 'push',
      status: 'success',
      jobs: [],
    });
  }
  assert.equal((await read(`${OWN}/pipelines?per_page=2`)).nextPath, `${OWN}/pipelines?per_page=2&page=2`);
});

test('a built file reaches a release that is there, and nothing else', async (t) => {
  const { gitlab, notes, api } = await world(t);
  const copy = join(folder, 'copy');
  mkdirSync(copy, { recursive: true });
  // Ten plain characters 100,000 times make 1,000,000 bytes. With one byte to a character, the
  // string's length can be compared with the content length below.
  const bytes = 'installer '.repeat(100_000);
  writeFileSync(join(copy, 'Field Notes.dmg'), bytes);
  const send = async (path: string) => {
    // The file is taken anew for each send, because its stream is closed afterwards, whether the
    // send succeeded or was refused. A refusal is turned into its message, so the answer is an
    // object or a string.
    const file = await takeReleaseFile(copy, 'Field Notes.dmg');
    const answer = await api
      .sendFile?.(api.route('POST', path, 0), file)
      .catch((error: Error) => error.message);
    assert.ok(file.stream.closed);
    return answer;
  };
  assert.match(String(await send(`${OWN}/releases/v1`)), /not found/);
  // The release is looked up before any byte goes out: a missing one costs a single GET and leaves
  // no package behind.
  assert.deepEqual(
    gitlab.requests.map(({ asked }) => asked),
    [`GET /api/v4${OWN}/releases/v1`],
  );
  // A tag with a slash is "rel%2F1" in the request and "rel-1" in the package's path.
  notes.releases.push({ tag: 'rel/1', links: [] });
  const answer = await send(`${OWN}/releases/rel%2F1`);
  // A refusal is a string here, which makes this false and fails the comparison with 201.
  assert.equal(typeof answer === 'object' && answer.status, 201);
  const upload = gitlab.requests.find(({ asked }) => asked.startsWith('PUT'));
  assert.deepEqual(
    [upload?.headers['content-length'], upload?.headers['content-type']],
    [String(bytes.length), 'application/x-apple-diskimage'],
  );
  assert.equal(notes.packages.get('release-files/rel-1/Field-Notes.dmg')?.toString(), bytes);
  const url = `https://gitlab.com/api/v4${OWN}/packages/generic/release-files/rel-1/Field-Notes.dmg`;
  // The link keeps the file's own name with its space, while the address has the dashed one.
  assert.deepEqual(notes.releases[0]?.links, [{ name: 'Field Notes.dmg', url }]);
  // Remembered so that the two refusals below can be shown to ask nothing of the server: one is no
  // release, the other is another project's.
  const asked = gitlab.requests.length;
  for (const path of [`${OWN}/uploads`, '/projects/acme%2Fweb/releases/v1']) {
    assert.match(String(await send(path)), /only to a release of this project/);
  }
  assert.equal(gitlab.requests.length, asked);
});
