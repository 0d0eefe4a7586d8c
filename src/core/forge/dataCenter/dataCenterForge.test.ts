import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { DataCenter } from '../../../../test/standins/bitbucket/dataCenter.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { testForgeProvider } from '../../../../test/suites/forgeProvider.ts';
import type { ForgeLocation } from '../forge.ts';
import { DataCenterForge } from './dataCenterForge.ts';

repositoriesFolder();

async function world(t: TestContext) {
  const server = await DataCenter.start(t);
  const web = server.make('scm/shop/web', { private: true, members: { ada: 'write' } });
  const rejected: string[] = [];
  // Makes a forge signed in as the given login. `location` replaces parts of the usual place,
  // which is how a fork as the source or an empty host gets in.
  const forgeOf = (login: string, location: Partial<ForgeLocation> = {}) => {
    const key = server.account(login);
    return new DataCenterForge(
      { kind: 'bitbucket', host: server.host, owner: 'scm/shop', name: 'web', dir: '', ...location },
      {
        token: async () => key,
        onSignInRejected: () => rejected.push(login),
        serverUrl: `https://${server.host}`,
      },
    );
  };
  return { server, web, forge: forgeOf('ada'), forgeOf, rejected };
}

const CHANGE = { branch: 'zw/task-1', title: 'Say hello', body: 'It greets.' };

testForgeProvider('Bitbucket Data Center', async (t) => {
  const { server: host, web: project, forge } = await world(t);
  return { host, project, forge };
});

test('a merge names the version that was read, and the server makes no other', async (t) => {
  const { server, web, forge, forgeOf, rejected } = await world(t);
  web.members.set('bob', 'read');
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  assert.equal(change.url, 'https://bits.acme.test/projects/SHOP/repos/web/pull-requests/1');
  // A function, since the recorded requests grow while the test runs and are counted more than
  // once.
  const merges = () => server.requests.filter(({ asked }) => /^POST .*\/merge\?/.test(asked));
  // Given as the last check, it moves the branch after the pull request was read and before the
  // merge is sent.
  const pushMeanwhile = () => void web.push('zw/task-1', { 'page.html': 'hello again' });
  // The merge did go out, with a version that the push had made stale, so `beforeSend` is false.
  await assert.rejects(forge.putIn(change, head, 'squash', pushMeanwhile), {
    name: 'ForgeBaseMoved',
    failure: 'refused',
    beforeSend: false,
    message: /^Nothing was merged: .*out-of-date/,
  });
  // The old head no longer fits what is read, so this one is refused before sending and the count
  // of merge requests stays at one.
  await assert.rejects(forge.putIn(change, head, 'squash'), { failure: 'refused', beforeSend: true });
  assert.equal(merges().length, 1);
  // Reading again gives the change its new head, without which the merges below would be refused
  // as well.
  const now = await forge.changeFor('zw/task-1');
  assert.ok(now);
  // It refuses single things with a 401, and the sign-in serves on.
  await assert.rejects(forgeOf('bob').putIn(now, now.headSha, 'squash'), { failure: 'permission' });
  assert.deepEqual(rejected, []);
  // Taken before the merge, to be compared with the version that the request names.
  const version = web.versionOf(web.pulls[0] ?? assert.fail());
  assert.deepEqual(await forge.putIn(now, now.headSha, 'squash'), { sha: web.tip('main') });
  const sent = merges().at(-1);
  assert.match(
    sent?.asked ?? '',
    new RegExp(`/rest/api/latest/projects/SHOP/repos/web/.*version=${version}$`),
  );
  // The commit message is the title, an empty line and the description.
  const message = 'Say hello\n\nIt greets.';
  assert.deepEqual(JSON.parse(sent?.body ?? ''), {
    version,
    message,
    strategyId: 'squash',
    autoSubject: false,
  });
});

test('a description keeps the title and the reviewers, and a comment is written anew', async (t) => {
  const { server, web, forge } = await world(t);
  web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange({ ...CHANGE, draft: true });
  web.reviewers.set(1, ['grace']);
  await forge.updateChangeBody(change, 'It greets all.');
  // The version is set aside and the rest compared whole: the title and the reviewer must be sent
  // along although only the description changes.
  const { version: _, ...sent } = JSON.parse(server.requests.at(-1)?.body ?? '');
  assert.deepEqual(sent, {
    title: 'Say hello',
    description: 'It greets all.',
    reviewers: [{ user: { name: 'grace' } }],
  });
  // `change` still carries the first description. The new one must survive, so it has to come from
  // a fresh read.
  await forge.markReady(change, () => {});
  const ready = await forge.changeFor('zw/task-1');
  assert.deepEqual([ready?.draft, ready?.body, web.reviewers.get(1)], [false, 'It greets all.', ['grace']]);
  await forge.writeComment(1, 'Better.');
  const [comment] = web.pulls[0]?.comments ?? [];
  await forge.writeComment(1, 'Much better.', comment?.id);
  assert.equal(comment?.body, 'Much better.');
  await forge.close(change, 'Another way was found.');
  assert.deepEqual(
    web.pulls[0]?.comments.map(({ body }) => body),
    ['Much better.', 'Another way was found.'],
  );
});

test('the default branch is told from those that have its name in theirs, page after page', async (t) => {
  const { web, forge } = await world(t);
  // This name contains "main", so a search for the default branch finds it too, and its head must
  // not be taken.
  web.push('a-main', { a: '1' });
  const head = web.tip('main') ?? '';
  // A page holds 100 items, so B100, the one failed build, is told on the second page.
  web.builds.set(
    head,
    Array.from({ length: 101 }, (_, index) => ({
      key: `B${index}`,
      state: index < 100 ? 'SUCCESSFUL' : 'FAILED',
    })),
  );
  const { sha, checks } = await forge.branchChecks();
  assert.deepEqual([sha, checks.complete, checks.items.length], [head, true, 101]);
  assert.deepEqual(checks.items.at(-1), { name: 'B100', state: 'failure', link: 'https://ci.test/B100' });
  // "no-ff" stands for the plain merge; no strategy for a rebase is listed.
  web.strategies = ['no-ff', 'squash'];
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: false, merge: true });
  assert.deepEqual(await forge.commitFiles(web.tip('a-main') ?? ''), ['a']);
});

test('a contribution goes from the person’s own projects on the server', async (t) => {
  const { server, web, forge, forgeOf } = await world(t);
  web.members.set('bob', 'read');
  const { contributions } = forgeOf('bob');
  const { canPush, owned, project } = await contributions.inspect();
  assert.deepEqual(
    [canPush, owned, project],
    [
      false,
      false,
      {
        ...{ id: web.id, fullName: 'shop/web', origin: 'https://bits.acme.test/scm/shop/web.git' },
      },
    ],
  );
  assert.equal((await forge.contributions.inspect()).canPush, true);
  assert.equal(await contributions.findFork(), null);
  // The search finds nothing before this call and the same project after it.
  const source = await contributions.createFork();
  assert.equal(source.fullName, '~bob/web');
  assert.deepEqual(await contributions.findFork(), source);
  // The fork was made last, so it is the last of the server's projects.
  const head = server.all.at(-1)?.push('zw/task-1', { 'page.html': 'from bob' });
  const contributing = forgeOf('bob', { source });
  const change = await contributing.openChange(CHANGE);
  assert.deepEqual([change.headRepo, change.headSha], ['~bob/web', head]);
  assert.deepEqual(await contributing.changeFor('zw/task-1'), change);
  // Ada's forge has no fork as its source, so it must pass over a branch of the same name that
  // lies in bob's.
  assert.equal(await forge.changeFor('zw/task-1'), null);
  assert.deepEqual(
    (await forge.listProjects()).projects.map(({ fullName }) => fullName),
    ['shop/web'],
  );
  assert.equal((await forgeOf('bob').findProject('~bob/web'))?.fullName, '~bob/web');
  // The constructor itself throws, before there is a promise to reject.
  assert.throws(() => forgeOf('ada', { host: '' }), {
    failure: 'not-found',
    message: 'a Bitbucket Data Center project names its server',
  });
});
