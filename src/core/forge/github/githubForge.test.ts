import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { git, repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { testForgeProvider } from '../../../../test/suites/forgeProvider.ts';
import {
  ForgeAllowanceSpent,
  ForgeBaseMoved,
  ForgeMergeUnconfirmed,
  ForgeWriteError,
  isTransientForgeFailure,
} from '../failures.ts';
import type { ForgeChange, ForgeLocation } from '../forge.ts';
import { KnownAnswers } from '../knownAnswers.ts';
import { GitHubForge, type GitHubForgeOptions } from './githubForge.ts';

repositoriesFolder();

async function world(t: TestContext, options: Partial<GitHubForgeOptions> = {}) {
  const github = await GitHub.start(t);
  const web = github.make('acme/Web', { members: { ada: 'write' } });
  // Collects the login each time a forge reports that its sign-in was refused.
  const rejected: string[] = [];
  const forgeOf = (login: string, location: Partial<ForgeLocation> = {}) => {
    const token = github.account(login);
    return new GitHubForge(
      { kind: 'github', owner: 'acme', name: 'Web', dir: '', ...location },
      {
        token: async () => token,
        onSignInRejected: () => rejected.push(login),
        // Waiting takes no time here, so tests that look again and again finish at once. The
        // options come after this, so a test can replace any of these three.
        sleep: async () => {},
        ...options,
      },
    );
  };
  return { github, web, forge: forgeOf('ada'), forgeOf, rejected };
}

// The suite shared by forge providers gets a new host and project each time it asks for a world.
testForgeProvider('GitHub', async (t) => {
  const { github: host, web: project, forge } = await world(t);
  return { host, project, forge };
});

const CHANGE = { branch: 'zw/task-1', title: 'Say hello', body: 'It greets.' };

test('a change is opened, red, green and merged', async (t) => {
  const { github, web, forge } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  assert.equal(await forge.changeFor('zw/task-1'), null);
  const change = await forge.openChange(CHANGE);
  // `headRepo` is undefined because the branch lies in the project itself; it is named for a
  // change from a fork.
  assert.deepEqual(
    [forge.label(change), change.base, change.headSha, change.draft, change.headRepo],
    ['#1', 'main', head, false, undefined],
  );
  assert.deepEqual(await forge.changeFor('zw/task-1'), change);
  // The branch is asked for together with its owner, and the colon and slash are encoded so that
  // they stay inside the query's value.
  assert.equal(
    github.requests.at(-1)?.asked,
    'GET /repos/acme/Web/pulls?head=acme%3Azw%2Ftask-1&state=open&per_page=1',
  );
  // No checks at all is a complete answer, not a reading that was cut short.
  assert.deepEqual(await forge.checks(change), { items: [], complete: true });

  // "test" alone is required. "deploy" stays pending to the end and still doesn't hold up the
  // merge.
  web.requiredChecks = ['test'];
  web.check(head, { name: 'test', conclusion: 'failure', summary: '2 tests failed' });
  web.status(head, { context: 'deploy', state: 'pending', description: 'Waiting' });
  const { items } = await forge.checks(change);
  assert.deepEqual(
    items.map(({ name, state, detail }) => [name, state, detail]),
    [
      ['test', 'failure', '2 tests failed'],
      ['deploy', 'pending', 'Waiting'],
    ],
  );
  assert.equal((await forge.pull(1)).readiness, 'blocked');
  await assert.rejects(forge.putIn(change, head, 'squash'), {
    failure: 'refused',
    message: 'GitHub did not merge #1: Required status check "test" is expected.',
  });

  // A later check of the same name on the same commit takes the failed one's place, so the change
  // becomes ready without a new push.
  web.check(head, { name: 'test', conclusion: 'success' });
  assert.equal((await forge.pull(1)).readiness, 'clean');
  const merged = await forge.putIn(change, head, 'squash');
  assert.deepEqual(merged, { sha: web.tip('main') });
  // The squashed commit carries the title alone; the description "It greets." is left out.
  assert.equal(git(web.dir, 'log', '-1', '--format=%B', 'main'), 'Say hello');
  const { state, merged: isMerged, mergedSha } = await forge.pull(1);
  assert.deepEqual([state, isMerged, mergedSha], ['closed', true, web.tip('main')]);
  assert.deepEqual(await forge.commitFiles(mergedSha ?? ''), ['page.html']);
});

test("a merge whose answer is lost is made once, and read back as the host's", async (t) => {
  const { github, web, forge } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  // The host merges, but the forge never hears of it.
  github.meet(/^PUT .*merge/, (carryOut) => {
    carryOut();
    return undefined;
  });
  // The error has to tell "may have happened" from "refused", as a caller who takes it for a
  // refusal could act on a change that is already merged.
  await assert.rejects(forge.putIn(change, head, 'squash'), ForgeMergeUnconfirmed);
  // Two commits are the project's first one and the squash. The count is still 2 after the second
  // request below, so nothing was merged twice.
  assert.equal(git(web.dir, 'rev-list', '--count', 'main'), '2');
  assert.equal((await forge.pull(1)).mergedSha, web.tip('main'));
  // Asked by a caller who never heard of it, GitHub names the merge that it made.
  assert.deepEqual(await forge.putIn(change, head, 'squash'), { sha: web.tip('main') });
  assert.equal(git(web.dir, 'rev-list', '--count', 'main'), '2');
});

test('each end of a background merge is told as what it is', async (t) => {
  const { github, web, forge } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  const put = () => forge.putIn(change, head, 'squash');
  const told = (status: string, message: string) => ({ status: 200, body: { status, details: { message } } });
  // What the host says of a background merge when it begins: the `uuid` names the task, and the
  // rest repeats what was asked for.
  const pending = { uuid: 'one', merge_method: 'squash', merge_action: 'default', expected_head_sha: head };
  const begins = () => ({
    status: 202,
    body: { status: 'pending', details: { message: 'Begun.', ...pending } },
  });
  // Lines up two answers, one for the request that begins the merge and one for the first look at
  // how it went.
  const endsWith = (status: string, message: string) => {
    github.meet(/^PUT .*merge-async/, begins);
    github.meet(/^GET .*merge-async/, () => told(status, message));
  };
  // The status "failed" covers many reasons. This message alone tells that the base has moved,
  // which gets an error of its own so that a caller can try again.
  endsWith('failed', 'Base branch was modified. Review and try the merge again.');
  await assert.rejects(put(), ForgeBaseMoved);
  endsWith('enqueued', 'In the queue.');
  assert.deepEqual(await put(), { queued: true });

  github.meet(/^PUT .*merge-async/, begins);
  // Every look finds the merge still going on, until the forge gives up looking.
  for (let look = 0; look < 9; look += 1)
    github.meet(/^GET .*merge-async/, () => ({ ...begins(), status: 200 }));
  const unfinished = await put().catch((error: unknown) => error);
  // Giving up is no refusal: the merge may still end well, so the error counts as both unconfirmed
  // and transient.
  assert.ok(unfinished instanceof ForgeMergeUnconfirmed && isTransientForgeFailure(unfinished));
  // The task's name joins the change's number and the `uuid`, which is enough to ask about it
  // later.
  assert.equal(unfinished.mergeTask, '1/one');
  github.meet(/^GET .*merge-async/, () => told('failed', 'Merge conflict'));
  assert.equal(await forge.mergeTaskRefused(1, '1/one'), true);
  // Task "1/one" belongs to change 1, so for change 2 it proves no refusal.
  assert.equal(await forge.mergeTaskRefused(2, '1/one'), false);

  // A 502 doesn't tell whether the merge was begun, so this is unconfirmed as well.
  github.meet(/^PUT .*merge-async/, () => ({ status: 502, body: {} }));
  await assert.rejects(put(), ForgeMergeUnconfirmed);
});

test('a branch with a merge queue takes the change by name, and only there', async (t) => {
  const { github, web, forge } = await world(t);
  web.hasQueue = true;
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  assert.equal(await forge.inHostQueue(1), false);
  assert.deepEqual(await forge.putIn(change, head, 'squash'), { queued: true });
  const puts = github.requests.filter(({ asked }) => asked.startsWith('PUT'));
  // The first request tries a direct merge. The second asks for the queue and names neither method
  // nor message, but both carry the head's SHA, so a branch that has moved on isn't merged by
  // mistake.
  assert.deepEqual(
    puts.map(({ body }) => JSON.parse(body)),
    [
      { sha: head, merge_method: 'squash', commit_title: 'Say hello', commit_message: '' },
      { sha: head, merge_action: 'merge_queue' },
    ],
  );
  assert.equal(await forge.inHostQueue(1), true);
  // GraphQL reports a missing change with the status of a success. The data then fails its schema,
  // and the words come from the answer's `errors`.
  await assert.rejects(forge.inHostQueue(9), { failure: 'transient', message: /Could not resolve/ });
  web.runQueue();
  assert.equal((await forge.pull(1)).merged, true);
});

test('a server without background merges merges at once, but never past the rules', async (t) => {
  const { github, web, forge } = await world(t);
  // The background merge is asked for under a newer version of the API than the rest, so a host
  // that knows just the older one refuses that request with 400.
  github.versions = ['2022-11-28'];
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange(CHANGE);
  // Skipping the rules has no fallback: where background merges are missing, the host's refusal is
  // passed on and nothing is merged.
  await assert.rejects(forge.putInSkippingRules(change, head, { way: 'rebase' }), {
    message:
      'GitHub answered 400 to PUT /repos/acme/Web/pulls/1/merge-async: Bad Request: Unsupported version: 2026-03-10',
  });
  // An ordinary merge does fall back to the direct way, and leaves the one merge commit counted
  // below.
  assert.deepEqual(await forge.putIn(change, head, 'merge'), { sha: web.tip('main') });
  assert.equal(git(web.dir, 'rev-list', '--count', '--merges', 'main'), '1');
  github.versions = ['2022-11-28', '2026-03-10'];
  // No check of this name is ever reported, so the second change can get in only past the rules.
  web.requiredChecks = ['never'];
  const second = web.push('zw/task-2', { 'more.html': 'more' });
  const next = await forge.openChange({ ...CHANGE, branch: 'zw/task-2', base: 'main' });
  assert.deepEqual(await forge.putInSkippingRules(next, second, { way: 'rebase' }), { sha: web.tip('main') });
});

test('a description is replaced only over what was last read', async (t) => {
  const { web, forge } = await world(t);
  web.push('zw/task-1', { 'page.html': 'hello' });
  const change = await forge.openChange({ ...CHANGE, draft: true });
  // The host's text still matches the body in `change`, so it may be replaced.
  await forge.updateChangeBody(change, 'It greets everybody.');
  const [pull] = web.pulls;
  assert.ok(pull);
  assert.deepEqual([pull.body, pull.title], ['It greets everybody.', 'Say hello']);
  // The title is changed behind the forge's back. The body in `now` is up to date, yet the write
  // is refused, so the title has to match too.
  pull.title = 'Say hello, by hand';
  const now = { ...change, body: 'It greets everybody.' };
  const refused = await forge.updateChangeBody(now, 'No.').catch((error: unknown) => error);
  assert.ok(refused instanceof ForgeWriteError && refused.outcome === 'failed');
  assert.equal(pull.body, 'It greets everybody.');

  let isSending = false;
  // The callback lets a caller note that the request is on its way, from when on a failure may be
  // uncertain.
  await forge.markReady(change, () => {
    isSending = true;
  });
  assert.deepEqual([isSending, pull.draft], [true, false]);
  await forge.close(change, 'Another way was found.');
  assert.deepEqual([pull.state, pull.comments[0]?.body], ['closed', 'Another way was found.']);
  // With an id the comment is rewritten in place. An id that doesn't exist is a failure, and no
  // new comment is made in its stead.
  await forge.writeComment(1, 'Better.', pull.comments[0]?.id);
  assert.equal(pull.comments[0]?.body, 'Better.');
  await assert.rejects(forge.writeComment(1, 'Gone.', 999), { failure: 'not-found', outcome: 'failed' });
});

test('a contribution is opened from the fork, and a fork is made once', async (t) => {
  const { github, web, forgeOf } = await world(t);
  const bob = forgeOf('bob');
  const { contributions } = bob;
  assert.equal((await contributions.inspect()).canPush, false);
  assert.equal(await contributions.findFork(), null);
  // The fork is made but the answer lost, which is why the outcome is uncertain and `findFork`
  // then finds it.
  github.meet(/^POST .*forks/, (carryOut) => {
    carryOut();
    return undefined;
  });
  const lost = await contributions.createFork().catch((error: unknown) => error);
  assert.ok(lost instanceof ForgeWriteError && lost.outcome === 'uncertain');
  const fork = await contributions.findFork();
  assert.equal(fork?.fullName, 'bob/Web');
  github.meet(/^POST .*forks/, () => ({ status: 422, body: { message: 'Validation Failed' } }));
  await assert.rejects(contributions.createFork(), { outcome: 'failed' });
  // A 403 with "retry-after" means that too much was asked, not that the right is missing, so it
  // gets the error for a spent allowance.
  github.meet(/^POST .*forks/, () => ({ status: 403, headers: { 'retry-after': '60' }, body: {} }));
  await assert.rejects(contributions.createFork(), ForgeAllowanceSpent);

  const forked = github.all.find(({ owner }) => owner === 'bob');
  assert.ok(forked);
  // Both repositories get a branch of the same name with different content, so the name alone
  // can't tell which change is meant.
  forked.push('zw/task-1', { 'page.html': 'from bob' });
  web.push('zw/task-1', { 'page.html': 'from acme' });
  const contributing = forgeOf('bob', { source: fork });
  const change = await contributing.openChange(CHANGE);
  assert.equal(change.headRepo, 'bob/Web');
  assert.deepEqual(await contributing.changeFor('zw/task-1'), change);
  // The project's own branch of that name has no change, and one from a fork that the owner has beside it is not its.
  assert.equal(await forgeOf('ada').changeFor('zw/task-1'), null);
  // This fork has the project's owner, so a search for "acme:zw/task-1" matches its change as
  // well. The forge has to look at the head's repository to leave it out.
  const from = github.make('acme/Web-next', {}, web);
  from.push('zw/task-1', { 'page.html': 'from beside it' });
  web.open({ ...CHANGE, login: 'ada', from, base: 'main', draft: false });
  assert.equal(await forgeOf('ada').changeFor('zw/task-1'), null);
  const { headRepo, maintainerCanModify } = await contributing.pull(1);
  assert.deepEqual([headRepo, maintainerCanModify], ['bob/Web', true]);
  assert.equal(((await contributing.storyDestination()) as { media?: string }).media, 'card-only');
});

test('the merges that a project allows are those of its settings under its rules', async (t) => {
  const { web, forge, forgeOf } = await world(t);
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: true, merge: true });
  // A linear history rules out merge commits, so `merge` goes while squash and rebase stay.
  const rule = { ruleset_id: 1, ruleset_source: 'acme/Web', type: 'required_linear_history' };
  web.rules = [rule];
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: true, merge: false });
  // A rule that the person may always bypass doesn't bind them, so `merge` is back. That `rebase`
  // is now missing comes from the settings on the next line.
  web.rules = [{ ...rule, bypass: 'always' }];
  web.mergeMethods = ['squash', 'merge'];
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: false, merge: true });
  // This login isn't a member, and what can't be read is a failure, not a guess that all ways are
  // open.
  await assert.rejects(forgeOf('bob').mergeWays(), { failure: 'permission' });
});

test('a private project on the free plan has no rules, and any other refusal to tell them stays one', async (t) => {
  const { github, web, forge } = await world(t);
  web.isPrivate = true;
  web.mergeMethods = ['squash'];
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: false, merge: false });
  // This 403 says that the plan has no such feature, so there can be no rules and the settings
  // alone decide.
  github.meet(/rules\/branches/, () => ({
    status: 403,
    body: { message: 'Upgrade to GitHub Team or make this repository public to enable this feature.' },
  }));
  assert.deepEqual(await forge.mergeWays(), { squash: true, rebase: false, merge: false });
  // The same status with other words may hide rules that do apply, so it must not be read as "no
  // rules".
  github.meet(/rules\/branches/, () => ({ status: 403, body: { message: 'Resource not accessible' } }));
  await assert.rejects(forge.mergeWays(), { failure: 'permission' });
});

test('a project that was renamed, or has another owner, goes on as the same one', async (t) => {
  const { github, web, forge } = await world(t);
  const head = web.push('zw/task-1', { 'page.html': 'hello' });
  // The run has no jobs and no conclusion, so it stands in the checks as one pending entry of its
  // own.
  const run = { id: 1, name: 'CI', headSha: head, jobs: [], artifacts: [] };
  web.runs.push(run);
  const { number } = await forge.openChange(CHANGE);
  // The first round changes the name alone, the second the owner too, while the forge still goes
  // by "acme/Web".
  for (const name of ['acme/site', 'shop/site']) {
    web.rename(name);
    const change = await forge.changeFor('zw/task-1');
    assert.ok(change, name);
    assert.equal(change.number, number);
    // The run is still counted because, without a source, its head repository is compared with the
    // repository named in the run, not with the name that the forge was given.
    assert.deepEqual(
      (await forge.checks({ ...CHANGE, headSha: head })).items.map(({ state }) => state),
      ['pending'],
    );
    await forge.updateChangeBody(change, `It is at ${name}.`);
    assert.equal(web.pulls[0]?.body, `It is at ${name}.`);
  }
  const change = await forge.changeFor('zw/task-1');
  assert.ok(change);
  assert.deepEqual(await forge.putIn(change, head, 'squash'), { sha: web.tip('main') });
  // The plain API call doesn't follow the move; it reports the redirect to its caller.
  await assert.rejects(forge.api.call('GET', '/repos/acme/Web'), { message: /redirect/ });

  // Answers the next read or write with a redirect to the given address.
  const sent = (path: string, location: string) => {
    github.meet(path === 'read' ? /^GET/ : /^POST/, () => ({ status: 301, headers: { location } }));
    return path === 'read' ? forge.defaultBranch() : forge.writeComment(1, 'Hi');
  };
  // A redirect is followed to a project's new place, but not to a page outside the API, nor to an
  // API path that is no project.
  await assert.rejects(sent('read', 'https://github.com/login'), /redirect/);
  await assert.rejects(sent('write', 'https://api.github.com/user'), /redirect/);
});

test('a failure says what a caller can do, and a refused sign-in is told once', async (t) => {
  const { github, forge, forgeOf, rejected } = await world(t);
  const version = 'a'.repeat(40);
  const change: ForgeChange = { url: null, headSha: version, base: 'main', draft: false, ...CHANGE };
  // The first list succeeds, so the failure that is reported is that of the statuses, read after
  // it.
  github.meet(/check-runs/, () => ({ status: 200, body: { total_count: 0, check_runs: [] } }));
  github.meet(/\/status/, () => ({ status: 500, body: {} }));
  await assert.rejects(forge.checks(change), {
    failure: 'transient',
    message: `GitHub answered 500 to GET /repos/acme/Web/commits/${version}/status`,
  });
  // From here each kind of refusal is told apart: 401 is the sign-in, a plain 403 the permission,
  // and a 403 with nothing remaining the allowance.
  github.signIns.revoke('ada');
  await assert.rejects(forge.defaultBranch(), { failure: 'sign-in', message: /401 .*: Bad credentials/ });
  github.account('ada');
  github.meet(/./, () => ({ status: 403, body: { message: 'Not yours' } }));
  await assert.rejects(forge.defaultBranch(), { failure: 'permission' });
  // One entry: the 401 was reported once, and the 403 said nothing against the sign-in.
  assert.deepEqual(rejected, ['ada']);
  github.meet(/./, () => ({
    status: 403,
    body: {},
    headers: { 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': '99' },
  }));
  // The header counts in seconds and `resetAt` in milliseconds, so 99 becomes 99,000.
  await assert.rejects(forge.defaultBranch(), { resetAt: 99_000 });
  github.isDown = true;
  await assert.rejects(forge.defaultBranch(), {
    failure: 'transient',
    message: /^GitHub could not be reached/,
  });
  // Without a token the message names the sign-in that is missing, though the host is down at this
  // point.
  const signedOut = new GitHubForge(forge.location, { token: async () => undefined, onSignInRejected() {} });
  await assert.rejects(signedOut.defaultBranch(), { message: 'Not signed in to GitHub (github.com)' });
  // `null` would mean that there is no such project, so a host that is down has to throw.
  assert.equal(
    await forgeOf('ada')
      .findProject('acme/Web')
      .catch(() => 'down'),
    'down',
  );
});

test('a title that breaks the naming runbook is never sent', async (t) => {
  // "Say hello" doesn't begin with a lower-case word and a colon, so it breaks the pattern.
  const rule = { pattern: '^[a-z]+: ', message: 'Begin with a kind.', compose: 'chore: {summary}' };
  const { github, forge } = await world(t, { namingRule: () => rule });
  const words = /does not follow the naming runbook. Begin with a kind/;
  await assert.rejects(forge.openChange(CHANGE), { outcome: 'failed', failure: 'refused', message: words });
  // The title is checked before anything else is asked, so not even a reading went out.
  assert.deepEqual(github.requests, []);
});

test('a listing reads every page, and says when it stopped early', async (t) => {
  const { github, forge } = await world(t);
  const { projects: few } = await forge.listProjects();
  assert.deepEqual(
    few.map(({ fullName, cloneUrl }) => [fullName, cloneUrl]),
    [['acme/Web', 'https://github.com/acme/Web.git']],
  );
  // The name is found although its case differs, and comes back in the host's own spelling.
  assert.deepEqual(await forge.findProject('acme/web'), few[0]);
  assert.equal(await forge.findProject('acme/none'), null);
  let item: object | undefined;
  // Keeps one project as the host really describes it, as a pattern for the made-up pages below.
  github.meet(/user\/repos/, (carryOut) => {
    const answer = carryOut();
    [item] = answer.body as object[];
    return answer;
  });
  await forge.listProjects();
  // Between two pages a push brings another project to the front.
  const full = (page: number) => () => ({
    status: 200,
    body: Array.from({ length: 100 }, (_, at) => ({ ...item, full_name: `acme/${page * 99 + at}` })),
  });
  // Page 0 holds the numbers 0 to 99 and page 1 holds 99 to 198, so each page opens with the last
  // project of the one before.
  for (let page = 0; page < 10; page += 1) github.meet(/user\/repos/, full(page));
  const { projects, complete } = await forge.listProjects();
  // Ten pages of 100 make 1,000 entries, less the 9 repeated ones: 991. The tenth page was still
  // full, so the listing doesn't call itself complete.
  assert.deepEqual([projects.length, complete], [991, false]);
});

test('a reading that changed nothing since is answered from here, one that did is new', async (t) => {
  const { github, web, forge, forgeOf } = await world(t, { knownAnswers: new KnownAnswers() });
  const answered: number[] = [];
  const reads = async () => {
    github.meet(/^GET /, (carryOut) => {
      // The number tells whether the request carried the tag of a known answer, not what the host
      // replied. The third reading carries one too, so it counts as 304 although its answer is
      // new.
      answered.push(github.requests.at(-1)?.headers['if-none-match'] === undefined ? 200 : 304);
      return carryOut();
    });
    return forge.defaultBranch();
  };
  assert.deepEqual([await reads(), await reads()], ['main', 'main']);
  // The branch has to exist in the repository before the project can name it as its default.
  git(web.dir, 'branch', 'trunk', 'main');
  web.defaultBranch = 'trunk';
  assert.equal(await reads(), 'trunk');
  assert.deepEqual(answered, [200, 304, 304]);
  // Another person's answer is another one.
  await forgeOf('bob').defaultBranch();
  // Both forges share one `KnownAnswers`, so a missing tag shows that answers are kept apart by
  // sign-in and one person isn't given what another may see.
  assert.equal(github.requests.at(-1)?.headers['if-none-match'], undefined);
});
