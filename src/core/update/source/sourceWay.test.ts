import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { commit, git, repositoriesFolder, repository } from '../../../../test/standins/gitRepos.ts';
import type { StarterSession } from '../../../shared/records/starterSession.ts';
import type { CrewWorkForUpdate } from '../crewWork.ts';
import { createUpdateChecker } from '../updateChecker.ts';
import { compareUrlOf, sourceWay } from './sourceWay.ts';

/** A clone of a project, and the checker of the app that runs from it. */
function clone(t: TestContext, last?: StarterSession['last']) {
  // The starter's folder lies beside the clone, not in it, so the request file does not count as
  // an edit of the checkout. Its parent is also where folders of other runs are looked for.
  const folder = repositoriesFolder('', t);
  const origin = repository(join(folder, 'origin'), { a: 'a' });
  const root = join(folder, 'clone');
  git(folder, 'clone', '--quiet', origin, root);
  const starter = join(folder, 'starter');
  mkdirSync(starter);
  const from = git(root, 'rev-parse', 'HEAD');
  const did: string[] = [];
  // Saving stays open until a test resolves this or the signal aborts, which lets a test look at
  // the state in between. The second promise tells when saving has begun.
  const stopped = Promise.withResolvers<'saved' | 'withdrawn'>();
  const saving = Promise.withResolvers<void>();
  const crew: CrewWorkForUpdate = {
    save: (signal, waiting) => {
      did.push('save');
      saving.resolve();
      waiting(['Release notes']);
      signal.addEventListener('abort', () => stopped.resolve('withdrawn'));
      return stopped.promise;
    },
    release: () => did.push('release'),
    resuming: () => [],
  };
  const request = join(starter, 'update.json');
  const checker = createUpdateChecker({
    way: sourceWay({ folder: starter, root, commit: from, edited: false, ...(last && { last }) }),
    channel: () => 'stable',
    saveChannel: () => {},
    crew,
    // Records whether the request was already on disk at the moment the app was told to end, so
    // "end true" proves the order of the two.
    end: () => did.push(`end ${existsSync(request)}`),
    openPage: async () => {},
    // A fixed clock, which is why the status can be compared whole with a checkedAt of 5.
    now: () => 5,
  });
  return { origin, root, from, did, saving: saving.promise, stopped, request, starter, checker };
}

test('a clone tells how far it is behind its branch, and what keeps it from moving on', async (t) => {
  const { origin, root, checker, from } = clone(t);
  const short = from.slice(0, 7);
  assert.deepEqual(await checker.getStatus(), {
    currentVersion: short,
    channel: 'stable',
    latestVersion: short,
    updateAvailable: false,
    phase: 'idle',
    checkedAt: 5,
    notice: 'Up to date with main.',
    source: { branch: 'main', behind: 0 },
  });
  // Two commits at the origin reach the clone only through the fetch of the next check, which then
  // counts 0 ahead and 2 behind.
  for (const a of ['b', 'c']) commit(origin, { a });
  const { latestVersion, install, source, notice } = await checker.checkNow();
  assert.equal(latestVersion, git(origin, 'rev-parse', 'HEAD').slice(0, 7));
  assert.deepEqual(install, { asksPassword: false, restarts: true });
  assert.deepEqual(source, { branch: 'main', behind: 2 });
  assert.match(notice ?? '', /^2 newer commits on main/);

  // Gives whether an update is there, how it would install, what holds it back and the problem,
  // after a fresh check each time.
  const held = async () => {
    const status = await checker.checkNow();
    return [status.updateAvailable, status.install, status.source?.held, status.problem];
  };
  // An uncommitted change to a tracked file holds the update back, though the newer commits are
  // still reported.
  writeFileSync(join(root, 'a'), 'mine');
  assert.deepEqual(await held(), [true, undefined, 'edited', undefined]);
  // Committing the change cleans the checkout but leaves it 1 ahead of its upstream, so the reason
  // turns from edited to ahead.
  commit(root, { a: 'mine' });
  assert.deepEqual(await held(), [true, undefined, 'ahead', undefined]);
  // A new local branch has no upstream, so nothing is fetched and the reading carries a problem in
  // place of a version.
  git(root, 'checkout', '--quiet', '-b', 'local');
  assert.match(String((await held())[3]), /local .*follows no other/);
  git(root, 'checkout', '--quiet', '--detach');
  assert.match(String((await held())[3]), /on no branch/);
  git(root, 'checkout', '--quiet', 'main');
  // The clone is back on a branch with an upstream, so the check does fetch, and git fails on a
  // path that holds no repository.
  git(root, 'remote', 'set-url', 'origin', join(root, 'nowhere'));
  const failed = await checker.checkNow();
  assert.deepEqual([failed.phase, failed.problem], ['error', 'The check for updates got no answer.']);
});

test('the starter is asked once the crew has stopped, and the app ends after that', async (t) => {
  const { origin, from, did, saving, stopped, request, checker } = clone(t);
  assert.deepEqual(await checker.install(), { ok: false, problem: 'No update is available' });
  commit(origin, { a: 'b' });
  await checker.checkNow();
  // Left pending on purpose: the second call has to meet an installation that is still under way.
  const installed = checker.install();
  const again = await checker.install();
  assert.deepEqual(again, { ok: false, problem: 'This copy is already updating.' });
  await saving;
  const { phase, work } = await checker.getStatus();
  assert.deepEqual([phase, work], ['installing', { state: 'saving', tasks: ['Release notes'] }]);
  // While the crew is still saving, the starter must not have been asked.
  assert.equal(existsSync(request), false);
  stopped.resolve('saved');
  assert.deepEqual(await installed, { ok: true });
  assert.deepEqual(did, ['save', 'end true']);
  const to = git(origin, 'rev-parse', 'HEAD');
  // The request carries full commit hashes, not the seven characters that the status shows.
  assert.deepEqual(JSON.parse(readFileSync(request, 'utf8')), { from, to });
});

test('an update that is put off, or can not be asked for, leaves the crew at work', async (t) => {
  const putOff = clone(t);
  commit(putOff.origin, { a: 'b' });
  await putOff.checker.checkNow();
  const waiting = putOff.checker.install();
  await putOff.saving;
  await putOff.checker.later();
  // Putting it off ends the pending installation as a refusal marked "later". Neither a request
  // nor an end follows.
  assert.deepEqual(await waiting, {
    ok: false,
    problem: 'The update waits for later. The crew goes on.',
    later: true,
  });
  assert.deepEqual([putOff.did, existsSync(putOff.request)], [['save'], false]);

  const shared = clone(t);
  commit(shared.origin, { a: 'b' });
  await shared.checker.checkNow();
  // The test's parent process is alive and started before this folder was made, so the folder
  // counts as that of another running app. A made-up number could belong to no process.
  const other = join(shared.starter, '..', String(process.ppid));
  mkdirSync(other);
  const held = await shared.checker.install();
  assert.match(held.ok ? '' : held.problem, /^Another Ambrovex runs/);
  // The look for other runs comes before the crew is asked to save, so a refusal does not disturb
  // its work.
  assert.deepEqual(shared.did, []);
  // A window that shows this run's steerwright is no hindrance: it starts anew after it.
  writeFileSync(join(other, 'follows-run'), '');
  shared.stopped.resolve('saved');
  assert.deepEqual(await shared.checker.install(), { ok: true });

  const edited = clone(t);
  commit(edited.origin, { a: 'b' });
  await edited.checker.checkNow();
  // The edit comes after the check that offered the update. Preparing reads the checkout again and
  // so still notices it.
  writeFileSync(join(edited.root, 'a'), 'mine');
  const kept = await edited.checker.install();
  assert.match(kept.ok ? '' : kept.problem, /^This copy has edits/);
  assert.deepEqual(edited.did, []);

  const refused = clone(t);
  commit(refused.origin, { a: 'b' });
  await refused.checker.checkNow();
  // A folder where the request file belongs makes writing it fail, which happens only after the
  // crew has stopped. The crew must then be released and the app must not end.
  mkdirSync(refused.request);
  refused.stopped.resolve('saved');
  const answer = await refused.checker.install();
  assert.deepEqual([answer.ok, refused.did], [false, ['save', 'release']]);
  const { install, problem } = await refused.checker.getStatus();
  // The failure does not withdraw the offer, so the person can try again.
  assert.equal(install?.restarts, true);
  assert.match(problem ?? '', /^The update failed, and this version goes on/);
});

test('what went back says so, and can be tried again', async (t) => {
  const last = { outcome: 'went-back', from: 'a'.repeat(40), to: 'b'.repeat(40), step: 'build' } as const;
  const { origin, checker } = clone(t, last);
  // The failed build is only mentioned while newer commits exist: a checkout that is up to date
  // returns before that point.
  commit(origin, { a: 'b' });
  const { phase, problem, install } = await checker.getStatus();
  assert.deepEqual([phase, install?.restarts], ['error', true]);
  assert.match(problem ?? '', /from aaaaaaa to bbbbbbb/);
});

test('only a project on GitHub has a page that compares two commits', () => {
  const page = 'https://github.com/acme/app/compare/1...2';
  // Three ways to write one address, over HTTPS and SSH, with and without the ".git" ending, lead
  // to the same page.
  for (const address of [
    'https://github.com/acme/app.git',
    'git@github.com:acme/app.git',
    'ssh://git@github.com/acme/app',
  ]) {
    assert.equal(compareUrlOf(address, '1', '2'), page, address);
  }
  assert.equal(compareUrlOf('https://gitlab.com/acme/app', '1', '2'), undefined);
});
