import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { BitbucketCloud } from '../../../../test/standins/bitbucket/bitbucketCloud.ts';
import { git, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { testForgeProvider } from '../../../../test/suites/forgeProvider.ts';
import { ForgeBaseMoved, ForgeError, ForgeMergeUnconfirmed } from '../failures.ts';
import type { ForgeLocation } from '../forge.ts';
import { BitbucketForge } from './bitbucketForge.ts';

repositoriesFolder();

async function world(t: TestContext) {
  const bitbucket = await BitbucketCloud.start(t);
  const web = bitbucket.make('acme/web', { private: true, members: { ada: 'write' } });
  const forgeOf = (login: string, location: Partial<ForgeLocation> = {}) => {
    const key = bitbucket.account(login);
    return new BitbucketForge(
      { kind: 'bitbucket', owner: 'acme', name: 'web', dir: '', ...location },
      { token: async () => key, onSignInRejected() {}, apiBaseUrl: 'https://api.bitbucket.org/2.0' },
    );
  };
  // Worked out anew at each call, so the length before an action can be held against the length
  // after it.
  const asked = () => bitbucket.requests.map((request) => request.asked.replace('/2.0/repositories/', ''));
  return { bitbucket, web, forge: forgeOf('ada'), forgeOf, asked };
}

/**
 * Names no base, so `openChange` aims it at the project's default branch.
 */
const CHANGE = { branch: 'zw/task-1', title: 'Say hello', body: 'It greets.' };

// The suite gets a function that builds a world rather than a finished one, so each call starts
// with a fresh project.
testForgeProvider('Bitbucket Cloud', async (t) => {
  const { bitbucket: host, web: project, forge } = await world(t);
  return { host, project, forge };
});

// Goes through the ends a merge can have in turn, on one and the same change, which stays open
// until the last `putIn` carries the merge out.
test('the branch is read right before a merge, whose answer tells which version went in', async (t) => {
  const { bitbucket, web, forge, asked } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  const merges = () => bitbucket.requests.filter((request) => request.asked.endsWith('/merge'));
  const before = asked().length;
  bitbucket.meet(/refs\/branches/, () => ({ status: 503, body: {} }));
  // The 503 meets the first request of `putIn`, which asks for the branch's merge strategies.
  // Nothing has been sent that could merge, hence `beforeSend`.
  await assert.rejects(forge.putIn(change, head, 'squash'), { failure: 'transient', beforeSend: true });
  const refusal = new Error('taken back');
  const lastCheck = () => {
    // One request from the failed try above, then two from this one, for the strategies of the
    // base and the head of the branch: 1 + 2 = 3. The check therefore runs after the branch is
    // read and before the merge is sent.
    assert.equal(asked().length, before + 3);
    throw refusal;
  };
  await assert.rejects(forge.putIn(change, head, 'squash', lastCheck), refusal);
  bitbucket.meet(/merge$/, () => ({ status: 409, body: {} }));
  await assert.rejects(forge.putIn(change, head, 'squash'), ForgeBaseMoved);
  // An answer that says MERGED but is about pull request 99 proves nothing about this one, so the
  // merge stays unconfirmed instead of counting as done or failed.
  bitbucket.meet(/merge$/, () => ({ status: 200, body: { id: 99, state: 'MERGED' } }));
  await assert.rejects(forge.putIn(change, head, 'squash'), ForgeMergeUnconfirmed);
  // Only the 409 and the answer about 99 came from merge requests; the 503 and the throwing check
  // ended their tries before one.
  assert.equal(merges().length, 2);

  let pushed = '';
  // Pushes once more while the merge request is being answered, after the forge has read the
  // branch. The merge puts in the newer commit, and `mergedHead` has to name that one and not
  // `head`.
  bitbucket.meet(/merge$/, (carryOut) => {
    pushed = web.push('zw/task-1', { 'page.html': 'hello again' });
    return carryOut();
  });
  const put = await forge.putIn(change, head, 'squash');
  assert.deepEqual(put, { sha: web.tip('main'), mergedHead: pushed });
  // The request carries no commit id, which is why the version has to be learned from the answer.
  assert.deepEqual(JSON.parse(merges().at(-1)?.body ?? ''), {
    type: 'pullrequest',
    message: 'Say hello\n\nIt greets.',
    merge_strategy: 'squash',
    close_source_branch: false,
  });
  assert.equal(git(web.dir, 'log', '-1', '--format=%B', 'main').trim(), 'Say hello\n\nIt greets.');
});

test('a project that takes nothing but fast-forwards is merged into as well', async (t) => {
  const { web, forge } = await world(t);
  // Neither `squash` nor `rebase_merge` is allowed here, so the forge falls to the next names in
  // its table: `squash_fast_forward` for squash and `fast_forward` for rebase. `merge` has
  // `merge_commit` alone and is therefore false.
  web.strategies = ['fast_forward', 'squash_fast_forward'];
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: true, merge: false });
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  assert.deepEqual(await forge.putIn(change, head, 'squash'), { sha: web.tip('main'), mergedHead: head });
});

test("a merge that Bitbucket makes later is asked about, and its refusal isn't missed", async (t) => {
  const { bitbucket, web, forge, asked } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  const location = 'https://api.bitbucket.org/2.0/repositories/acme/web/pullrequests/1/merge/task-status/t7';
  // A 202 without the merge being carried out: the pull request is still open when the forge reads
  // it. The task's id is the last part of the location, `t7`, and with the number before it
  // becomes `1/t7`.
  bitbucket.meet(/merge$/, () => ({ status: 202, headers: { location } }));
  const taken = await forge.putIn(change, head, 'squash').catch((error: unknown) => error);
  assert.ok(taken instanceof ForgeMergeUnconfirmed && taken.mergeTask === '1/t7');
  assert.equal(await forge.mergeTaskRefused(1, '1/t7'), false);
  // A 400 about the task is the answer sought here and not an error: it means that the merge was
  // refused.
  bitbucket.meet(/t7$/, () => ({ status: 400, body: {} }));
  assert.equal(await forge.mergeTaskRefused(1, '1/t7'), true);
  const count = asked().length;
  // `2/t7` belongs to another pull request and `t7` has no number. Both give false without a
  // request, as the unchanged count shows.
  assert.deepEqual(
    [await forge.mergeTaskRefused(1, '2/t7'), await forge.mergeTaskRefused(1, 't7')],
    [false, false],
  );
  assert.equal(asked().length, count);
  web.hasQueue = true;
  assert.deepEqual(await forge.putIn(change, head, 'squash'), { queued: true });
  assert.equal(await forge.inHostQueue(1), true);
  // The first merge and the queued one. Asking about the task never sends a merge again.
  assert.equal(asked().filter((request) => request.endsWith('/merge')).length, 2);
});

test('checks, ways, files and readiness are read as Bitbucket tells them', async (t) => {
  const { bitbucket, web, forge } = await world(t);
  const head = web.push('zw/task-1', { 'b c.txt': 'x'.repeat(100), 'gone.txt': 'y' });
  const change = await forge.openChange({ ...CHANGE, draft: true });
  assert.deepEqual(await forge.checks(change), { items: [], complete: true });
  const states = ['SUCCESSFUL', 'FAILED', 'INPROGRESS', 'STOPPED'] as const;
  web.builds.set(
    head,
    states.map((state) => ({ key: state, state })),
  );
  const { items, complete } = await forge.checks(change);
  assert.deepEqual(
    [items.map(({ state }) => state), complete],
    [['success', 'failure', 'pending', 'cancelled'], true],
  );
  // A 200 without its list must fail; read as an empty list, it would look like a commit with no
  // checks.
  bitbucket.meet(/statuses/, () => ({ status: 200, body: {} }));
  await assert.rejects(forge.checks(change), { failure: 'transient' });
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: false, merge: true });

  assert.deepEqual(await forge.commitFiles(head), ['b c.txt', 'gone.txt']);
  const [old, now] = [{ path: 'old' }, { path: 'new' }];
  // An added file, a renamed one and a deleted one.
  const values = [
    { old: null, new: now },
    { old, new: now },
    { old, new: null },
  ];
  bitbucket.meet(/diffstat/, () => ({ status: 200, body: { values } }));
  // The entries give `new`, then `old` and `new`, then `old`. A path is folded only within its own
  // entry, so repeats across entries stay.
  assert.deepEqual(await forge.commitFiles(head), ['new', 'old', 'new', 'old']);
  const { updatedAt, ...pull } = await forge.pull(1);
  assert.deepEqual([pull.readiness, pull.headSha, updatedAt], ['clean', head, undefined]);
  await forge.markReady(change, () => {});
  assert.equal((await forge.changeFor('zw/task-1'))?.draft, false);
  bitbucket.meet(/pullrequests\/1$/, () => ({ status: 200, body: { id: 1 } }));
  await assert.rejects(forge.pull(1), { failure: 'transient' });
  // The description alone is 16 × 1024 × 1024 characters, and the JSON around it takes the answer
  // past that. It fails as `refused`, unlike the incomplete answer above, which is `transient`.
  const description = 'x'.repeat(16 * 1024 * 1024);
  bitbucket.meet(/pullrequests\/1$/, () => ({ status: 200, body: { description } }));
  await assert.rejects(forge.pull(1), {
    failure: 'refused',
    message: 'The pull request is larger than the app reads.',
  });
  const { state, merged } = await forge.close(change).then(() => forge.pull(1));
  assert.deepEqual([state, merged], ['closed', false]);
});

test('a listing reads ten pages at most, and says when that was not all', async (t) => {
  const { bitbucket, forge, asked } = await world(t);
  bitbucket.make('ada/notes');
  for (const hasMovedLists of [false, true]) {
    bitbucket.hasMovedLists = hasMovedLists;
    const { projects, complete } = await forge.listProjects();
    assert.deepEqual(projects.map(({ fullName }) => fullName).toSorted(), ['acme/web', 'ada/notes']);
    assert.equal(complete, true);
    assert.equal(projects.find((project) => project.private)?.cloneUrl, 'https://bitbucket.org/acme/web.git');
  }
  bitbucket.hasMovedLists = false;
  const next = 'https://api.bitbucket.org/2.0/repositories/ada?page=2';
  // Each of these pages points to a further one, so only the forge's own limit ends the reading.
  // `asked` counts the requests of the whole listing, which stays at ten.
  for (let page = 0; page < 10; page += 1) {
    bitbucket.meet(/repositories\/ada/, () => ({ status: 200, body: { values: [], next } }));
  }
  const before = asked().length;
  assert.equal((await forge.listProjects()).complete, false);
  assert.equal(asked().length, before + 10);
});

test('a fork goes to the person’s own workspace, and its change to the project', async (t) => {
  const { bitbucket, web, forgeOf, asked } = await world(t);
  web.members.set('bob', 'read');
  const { contributions } = forgeOf('bob');
  const { canPush, owned, project } = await contributions.inspect();
  assert.deepEqual([canPush, owned, project.id], [false, false, web.uuid]);
  // An address can spell the names in another case.
  assert.equal((await forgeOf('ada', { name: 'Web' }).contributions.inspect()).canPush, true);
  // Being refused the permissions counts as not being able to push, and does not make `inspect`
  // fail.
  bitbucket.meet(/permissions/, () => ({ status: 403, body: {} }));
  assert.equal((await forgeOf('ada').contributions.inspect()).canPush, false);
  assert.equal(await contributions.findFork(), null);

  // Two workspaces with the `owner` permission, neither of them `bob`. The fork is refused before
  // any POST instead of landing in one of these.
  const workspaces = ['acme', 'bobs-shop'].map((slug) => ({
    permission: 'owner',
    workspace: { slug, uuid: `{${slug}}` },
  }));
  bitbucket.meet(/workspaces/, () => ({ status: 200, body: { values: workspaces } }));
  const refused = await contributions.createFork().catch((error: unknown) => error);
  assert.ok(refused instanceof ForgeError && refused.beforeSend && refused.failure === 'refused');
  assert.ok(!asked().some((request) => request.startsWith('POST')));
  const source = await contributions.createFork();
  assert.deepEqual(JSON.parse(bitbucket.requests.at(-1)?.body ?? ''), { workspace: { slug: 'bob' } });
  assert.deepEqual(await contributions.findFork(), source);

  const fork = bitbucket.all.find(({ owner }) => owner === 'bob');
  const head = fork?.push('zw/task-1', { 'page.html': 'from bob' });
  const contributing = forgeOf('bob', { source });
  const change = await contributing.openChange(CHANGE);
  assert.deepEqual([change.headRepo, change.headSha], ['bob/web', head]);
  assert.deepEqual(await contributing.changeFor('zw/task-1'), change);
  // The branch name fits, but the pull request comes from `bob/web`, and a forge without a
  // `source` accepts only branches of the project itself.
  assert.equal(await forgeOf('ada').changeFor('zw/task-1'), null);
  await assert.rejects(contributing.putIn(change, head ?? '', 'squash'), { message: /contribution/ });
});
