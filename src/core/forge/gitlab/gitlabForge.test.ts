import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { GitLab } from '../../../../test/standins/gitlab/gitlab.ts';
import type { HostedPipeline } from '../../../../test/standins/gitlab/hostedProject.ts';
import { git, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { testForgeProvider } from '../../../../test/suites/forgeProvider.ts';
import { ForgeWriteError } from '../failures.ts';
import type { ForgeLocation } from '../forge.ts';
import { GitLabForge } from './gitlabForge.ts';

repositoriesFolder();

async function world(t: TestContext, host = 'gitlab.com') {
  const gitlab = await GitLab.start(t, host);
  const web = gitlab.make('acme/team/web', { private: true, members: { ada: 'write' } });
  const rejected: string[] = [];
  const forgeOf = (login: string, location: Partial<ForgeLocation> = {}) => {
    const key = gitlab.account(login);
    return new GitLabForge(
      { kind: 'gitlab', host, owner: 'acme/team', name: 'web', dir: '', ...location },
      {
        token: async () => key,
        onSignInRejected: () => rejected.push(login),
        apiBaseUrl: `https://${host}/api/v4`,
      },
    );
  };
  const asked = () => gitlab.requests.map((request) => decodeURIComponent(request.asked));
  return { gitlab, web, forge: forgeOf('ada'), forgeOf, rejected, asked };
}

const CHANGE = { branch: 'zw/task-1', title: 'Say hello', body: 'It greets.' };
const P = '/api/v4/projects/acme/team/web';

testForgeProvider('GitLab', async (t) => {
  const { gitlab: host, web: project, forge } = await world(t);
  return { host, project, forge };
});

test('a merge is told by the commit that it made, whichever way the project merges', async (t) => {
  const { gitlab, web, forge } = await world(t);
  const made: unknown[] = [];
  const merge = async (file: string, way: 'squash' | 'merge') => {
    const head = web.push(`zw/${file}`, { [file]: 'hello' });
    const change = await forge.openChange({ ...CHANGE, branch: `zw/${file}`, base: 'main' });
    const put = await forge.putIn(change, head, way);
    assert.deepEqual(put, { sha: web.tip('main') });
    made.push([(await forge.pull(change.number ?? 0)).mergedSha === head, web.tip('main') === head]);
    // Asked by a caller who never heard of it, GitLab names the merge that it made.
    assert.deepEqual(await forge.putIn(change, head, way), put);
  };
  web.squashOption = 'default_on';
  await merge('a', 'merge');
  assert.equal(git(web.dir, 'rev-list', '--count', '--merges', 'main'), '1');
  web.mergeMethod = 'ff';
  await merge('b', 'merge');
  await merge('c', 'squash');
  assert.deepEqual(made, [
    [false, false],
    [true, true],
    [false, false],
  ]);
  const sent = gitlab.requests
    .filter(({ asked }) => asked.endsWith('/merge'))
    .map(({ body }) => JSON.parse(body));
  assert.deepEqual(
    [sent[0].squash, sent.at(-1).squash, sent.at(-1).squash_commit_message],
    [false, true, 'Say hello'],
  );

  const first = web.push('zw/d', { d: '1' });
  const behind = await forge.openChange({ ...CHANGE, branch: 'zw/d' });
  web.push('main', { e: '2' });
  assert.equal((await forge.pull(behind.number ?? 0)).readiness, 'behind');
  await assert.rejects(forge.putIn(behind, first, 'merge'), {
    failure: 'refused',
    message:
      'GitLab answered 422 to PUT /projects/acme%2Fteam%2Fweb/merge_requests/4/merge: Branch cannot be merged',
  });
  await assert.rejects(forge.putIn(behind, first, 'rebase'), { failure: 'refused', beforeSend: true });
});

test('the merges of a project are those of its squash setting', async (t) => {
  const { web, forge } = await world(t);
  const ways = async () => Object.entries(await forge.mergeWays()).flatMap(([way, is]) => (is ? way : []));
  const told: unknown[] = [];
  for (const option of ['default_off', 'default_on', 'always', 'never'] as const) {
    web.squashOption = option;
    told.push(await ways());
  }
  assert.deepEqual(told, [['squash', 'merge'], ['squash', 'merge'], ['squash'], ['merge']]);
});

test('no words of the app make GitLab merge, and a draft stays one', async (t) => {
  const { gitlab, web, forge, asked } = await world(t);
  web.push('zw/task-1', { 'page.html': 'hello' });
  const story = 'Greets.\n/merge\n  /usr/bin stays\n/merge now';
  const quoted = 'Greets.\n\\/merge\n  /usr/bin stays\n\\/merge now';
  const change = await forge.openChange({ ...CHANGE, body: story, base: 'main', draft: true });
  assert.deepEqual(asked(), [`POST ${P}/merge_requests`]);
  assert.deepEqual([change.body, change.title, change.draft], [quoted, 'Say hello', true]);
  // The caller still has its own words for what it wrote.
  await forge.updateChangeBody({ ...change, body: story }, '/merge', 'Greet');
  assert.deepEqual(JSON.parse(gitlab.requests.at(-1)?.body ?? ''), {
    description: '\\/merge',
    title: 'Draft: Greet',
  });
  let isSending = false;
  await forge.markReady(change, () => {
    isSending = true;
  });
  const ready = await forge.changeFor('zw/task-1');
  assert.deepEqual([isSending, ready?.draft, ready?.title], [true, false, 'Greet']);
  const [pull] = web.pulls;
  assert.ok(pull);
  pull.body = 'By hand:\n/api answers now';
  const byHand = await forge.changeFor('zw/task-1');
  await forge.updateChangeBody(byHand ?? change, 'It greets.');
  assert.equal(pull.body, 'It greets.');
  await forge.writeComment(1, '/merge');
  await forge.writeComment(1, 'Better.\n/merge', pull.comments[0]?.id);
  assert.deepEqual([pull.state, pull.comments[0]?.body], ['open', 'Better.\n\\/merge']);
  await assert.rejects(forge.writeComment(1, 'Gone.', 999), { failure: 'not-found', outcome: 'failed' });
  gitlab.meet(/^GET .*web$/, () => ({ status: 503, body: {} }));
  const before = gitlab.requests.length;
  await assert.rejects(forge.openChange(CHANGE), { outcome: 'failed', failure: 'transient' });
  assert.equal(gitlab.requests.length, before + 1);
});

test('the checks are the jobs of the pipeline that counts, wherever it ran, and what it says beyond them', async (t) => {
  const { gitlab, web, forge } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  const told = async (of: Parameters<typeof forge.checks>[0] = change) => {
    const { items, complete } = await forge.checks(of);
    assert.equal(complete, true);
    return items.map(({ name, state, manual, failureAllowed, status }) =>
      [name, state, manual && 'manual', failureAllowed && `may fail: ${status}`].filter(Boolean).join(' '),
    );
  };
  assert.deepEqual(await told(), []);
  const run = (
    project: typeof web,
    pipeline: Partial<HostedPipeline> & Pick<HostedPipeline, 'jobs' | 'status'>,
  ) =>
    project.pipelines.unshift({
      id: gitlab.nextId(),
      sha: head,
      ref: 'zw/task-1',
      source: 'push',
      ...pipeline,
    });
  run(web, {
    status: 'running',
    jobs: [
      { id: 1, name: 'test', status: 'success' },
      { id: 2, name: 'lint', status: 'failed', mayFail: true },
      { id: 3, name: 'deploy', status: 'manual', mayFail: true },
      { id: 4, name: 'build', status: 'waiting_for_resource' },
    ],
  });
  const jobs = [
    'test success',
    'lint failure may fail: failed',
    'deploy neutral manual may fail: manual',
    'build pending',
  ];
  assert.deepEqual(await told(), jobs);
  // A pushed branch has no merge request.
  assert.deepEqual(await told({ branch: 'zw/task-1', headSha: head }), jobs);
  // A pipeline that it started failed, and isn't among its jobs.
  run(web, { status: 'failed', jobs: [{ id: 5, name: 'test', status: 'success' }] });
  assert.deepEqual(await told(), ['test success', 'Pipeline failure']);
  const merged = { source: 'merge_request_event', ref: 'refs/merge-requests/1/merge', triesMergeOf: head };
  run(web, { status: 'success', jobs: [{ id: 8, name: 'test', status: 'success' }] });
  run(web, {
    ...{ ...merged, sha: 'e'.repeat(40), status: 'failed' },
    jobs: [{ id: 9, name: 'both', status: 'failed' }],
  });
  assert.deepEqual(await told(), ['both failure']);
  web.pipelines.length = 0;
  run(web, {
    ...merged,
    sha: 'f'.repeat(40),
    status: 'success',
    jobs: [{ id: 6, name: 'both', status: 'success' }],
  });
  assert.deepEqual(await told(), ['both success']);

  const fork = gitlab.make('eve/web', {}, web);
  const theirs = fork.push('look', { 'page.html': 'look' });
  const pull = web.open({
    login: 'eve',
    from: fork,
    branch: 'look',
    base: 'main',
    title: 'Look',
    body: '',
    draft: false,
  });
  run(fork, {
    sha: theirs,
    ref: 'look',
    status: 'failed',
    jobs: [{ id: 7, name: 'test', status: 'failed' }],
  });
  assert.deepEqual(await told({ number: pull.number, branch: 'look', headSha: theirs }), ['test failure']);
  const { headRepo, headRepoId } = await forge.pull(pull.number);
  assert.deepEqual([headRepo, headRepoId], [`gitlab-project:${fork.id}`, fork.id]);
  assert.equal((await forge.pull(1)).headRepo, 'acme/team/web');
});

test('a 401 signs nobody out while GitLab still answers for the key', async (t) => {
  const { gitlab, web, forge, forgeOf, rejected } = await world(t);
  web.members.set('bob', 'read');
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  await assert.rejects(forgeOf('bob').putIn(change, head, 'squash'), { failure: 'permission' });
  assert.deepEqual(rejected, []);
  gitlab.meet(/merge_requests/, () => ({ status: 403, body: { message: '403 Forbidden' } }));
  await assert.rejects(forge.pull(1), { failure: 'permission' });
  gitlab.meet(/merge_requests/, () => ({ status: 302, headers: { location: 'https://evil.test' } }));
  await assert.rejects(forge.pull(1), { failure: 'refused', message: /redirect/ });
  const long = JSON.stringify({ words: 'x'.repeat(256 * 1024) });
  gitlab.meet(/web$/, () => ({ status: 200, body: long }));
  await assert.rejects(forge.defaultBranch(), {
    failure: 'refused',
    message: "GitLab's answer is too large to read.",
  });
  gitlab.logins.clear();
  await assert.rejects(forge.defaultBranch(), { failure: 'sign-in', message: /401 .*: 401 Unauthorized/ });
  assert.deepEqual(rejected, ['ada']);
});

test('a project is read as GitLab spells it: its branches, files, pages and listing', async (t) => {
  const { gitlab, web, forge, asked } = await world(t);
  const head = web.push('zw/task-1', { '.gitlab/ambrovex-queue.yml': 'left', 'b c.txt': 'x' });
  assert.deepEqual(await forge.teamQueueLeftovers(), { files: [] });
  web.defaultBranch = 'zw/task-1';
  assert.deepEqual(await forge.teamQueueLeftovers(), { files: ['.gitlab/ambrovex-queue.yml'] });
  web.defaultBranch = 'main';
  assert.equal(await forge.branchHead('zw/task-1'), head);
  await assert.rejects(forge.branchHead('gone'), { failure: 'refused' });
  assert.deepEqual(await forge.commitFiles(head), ['.gitlab/ambrovex-queue.yml', 'b c.txt']);
  assert.equal(
    await forge.branchPage('zw/task-1'),
    'https://gitlab.com/acme/team/web/-/compare/main...zw/task-1',
  );
  assert.equal((await forge.findProject('acme/team/web'))?.cloneUrl, 'https://gitlab.com/acme/team/web.git');
  assert.equal(await forge.findProject('acme/none'), null);

  const [project] = (await forge.listProjects()).projects;
  assert.deepEqual([project?.fullName, project?.private], ['acme/team/web', true]);
  const listing =
    '/api/v4/projects?membership=true&simple=true&order_by=last_activity_at&sort=desc&per_page=100';
  assert.equal(asked().at(-1), `GET ${listing}`);
  const page = (length: number, name: string) => () => ({
    status: 200,
    body: Array.from({ length }, (_, id) => ({
      ...{ id, path_with_namespace: `${name}/${id}`, http_url_to_repo: '', web_url: '' },
    })),
  });
  gitlab.meet(/membership/, page(100, 'a'));
  gitlab.meet(/membership/, page(1, 'b'));
  const { projects, complete } = await forge.listProjects();
  assert.deepEqual([projects.length, complete, asked().at(-1)], [101, true, `GET ${listing}&page=2`]);
  for (let time = 0; time < 10; time += 1) gitlab.meet(/membership/, page(100, `${time}`));
  assert.equal((await forge.listProjects()).complete, false);
});

test('a contribution goes from the fork to the project, whose people merge it', async (t) => {
  const { gitlab, web, forgeOf } = await world(t);
  web.members.set('bob', 'read');
  const { contributions } = forgeOf('bob');
  const { canPush, owned, project } = await contributions.inspect();
  assert.deepEqual([canPush, owned, project.id], [false, false, web.id]);
  assert.equal((await forgeOf('ada').contributions.inspect()).canPush, true);
  assert.equal(await contributions.findFork(), null);
  gitlab.meet(/fork$/, (carryOut) => {
    carryOut();
    return undefined;
  });
  const lost = await contributions.createFork().catch((error: unknown) => error);
  assert.ok(lost instanceof ForgeWriteError && lost.outcome === 'uncertain');
  const source = await contributions.findFork();
  assert.equal(source?.fullName, 'bob/web');
  await assert.rejects(contributions.createFork(), {
    outcome: 'failed',
    message: /name has already been taken/,
  });
  const ofFork = forgeOf('bob', { owner: 'bob' }).contributions;
  const { owned: isBobs, parent } = await ofFork.inspect();
  assert.deepEqual([isBobs, parent?.fullName], [true, 'acme/team/web']);

  const fork = gitlab.all.find(({ owner }) => owner === 'bob');
  assert.ok(fork);
  const head = fork.push('zw/task-1', { 'page.html': 'from bob' });
  const contributing = forgeOf('bob', { source });
  const change = await contributing.openChange(CHANGE);
  assert.equal(change.headRepo, `gitlab-project:${fork.id}`);
  assert.deepEqual([await contributing.changeFor('zw/task-1'), web.pulls.length], [change, 1]);
  assert.equal(await forgeOf('ada').changeFor('zw/task-1'), null);
  await assert.rejects(contributing.putIn(change, head, 'squash'), {
    beforeSend: true,
    message: /contribution/,
  });
  const destination = await contributing.storyDestination();
  assert.equal('media' in destination && destination.media, 'card-only');
});
