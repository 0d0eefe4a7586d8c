import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { contributingHome } from '../../../test/standins/contributingHome.ts';
import { GitHub } from '../../../test/standins/github/github.ts';
import { commit, git, repositoriesFolder } from '../../../test/standins/gitRepos.ts';
import { git as runGit } from '../git/gitProcess.ts';
import { repoLocation } from './repoLocation.ts';

const folder = repositoriesFolder();
const PROJECT = 'https://github.com/acme/Web.git';
const FORK = 'https://github.com/ada/Web.git';
/**
 * Numbers the data folders, since all tests share one parent folder and none may find another's
 * records.
 */
let homes = 0;

/** A GitHub with a project that Ada may only read, and her app with that project cloned. */
async function world(t: TestContext, origin = PROJECT) {
  const github = await GitHub.start(t);
  github.make('acme/Web');
  const token = github.account('ada');
  homes += 1;
  const dataDir = join(folder, `home-${homes}`);
  const home = contributingHome(dataDir, token);
  const { repo } = await home.registry.setup({ kind: 'clone', origin });
  // Counts requests that arrived, whatever became of them: a refused or unanswered one counts too.
  const made = () => github.requests.filter(({ asked }) => /^POST .*\/forks$/.test(asked)).length;
  // With no push address set, git names the fetch address here, which is why the project itself
  // shows before the click.
  const pushUrls = () => git(repo.path, 'remote', 'get-url', '--push', '--all', 'origin').split('\n');
  const again = () => contributingHome(dataDir, token);
  return { github, home, repo, dataDir, token, made, pushUrls, again };
}

test('a fork is made after the click alone, once, and takes the pushes', async (t) => {
  const { github, home, repo, token, made, pushUrls, again } = await world(t);
  await home.contributions.discover(repo.id);
  await home.contributions.discover(repo.id);
  // Discovering twice leaves one card, and neither asks for a fork nor changes where pushes go.
  assert.deepEqual([home.cards.size, made(), pushUrls()], [1, 0, [PROJECT]]);
  assert.deepEqual(
    [...home.cards.values()][0]?.actions.map(({ id }) => id),
    ['make-fork', 'decline'],
  );
  // This working copy exists before the fork does, so the click has to lead its pushes there as
  // well.
  const copy = join(folder, 'copy-under-way');
  git(repo.path, 'worktree', 'add', '-q', '-b', 'zw/task-early', copy);
  await home.click();
  assert.deepEqual([made(), pushUrls()], [1, [FORK]]);
  commit(copy, { 'page.html': 'better' });
  // Handed to this one push with -c, so the token is not written into the repository's config.
  const signIn = `http.extraHeader=Authorization: Basic ${btoa(`ada:${token}`)}`;
  await runGit(copy, ['-c', signIn, 'push', '-q', 'origin', 'HEAD']);
  // The host lists repositories in the order they came to be: 0 is acme/Web, 1 is the fork.
  assert.equal(github.all[1]?.tip('zw/task-early'), git(copy, 'rev-parse', 'HEAD'));
  assert.equal(home.events.at(-2)?.type, 'repo_configured');
  const { contribution } = home.registry.mustGet(repo.id);
  assert.deepEqual([contribution?.fork?.fullName, contribution?.destination], ['ada/Web', 'upstream']);

  const next = again();
  await next.contributions.discover(repo.id);
  assert.deepEqual([next.cards.size, made()], [0, 1]);

  // A push address that a person added has to stay when the app takes back its own.
  git(repo.path, 'remote', 'set-url', '--add', '--push', 'origin', 'https://mirror.test/web.git');
  // Differs from the old address only in case and the missing .git, so it is the same project and
  // keeps its fork. The address after it is another project, and the contribution goes.
  await next.registry.configure(repo.id, { origin: 'https://github.com/ACME/web' });
  assert.equal(next.registry.mustGet(repo.id).contribution?.fork?.fullName, 'ada/Web');
  await next.registry.configure(repo.id, { origin: 'https://github.com/acme/other' });
  assert.equal(next.registry.mustGet(repo.id).contribution, undefined);
  assert.deepEqual(pushUrls(), ['https://mirror.test/web.git']);
});

test('when the app ends after its request left, there is one fork, and the next click says so', async (t) => {
  const { github, home, repo, dataDir, token, made, pushUrls, again } = await world(t);
  await home.contributions.discover(repo.id);
  const [card] = home.cards.keys();
  // The click happens in a process of its own, because that one gets killed. Evaluated code has no
  // place beside this file, so the import needs a resolved address.
  const source = `
    import { contributingHome } from ${JSON.stringify(import.meta.resolve('../../../test/standins/contributingHome.ts'))};
    const [dataDir, token, card] = ${JSON.stringify([dataDir, token, card])};
    await contributingHome(dataDir, token).contributions.answer(card);`;
  const child = spawn(process.execPath, ['--input-type=module', '--eval', source], { stdio: 'inherit' });
  github.meet(/^POST .*\/forks$/, (carryOut) => {
    // The host makes the fork first and the app dies before it hears of it: the fork exists, but
    // no record names it.
    carryOut();
    child.kill('SIGKILL');
    return undefined;
  });
  assert.deepEqual(await once(child, 'exit'), [null, 'SIGKILL']);
  const next = again();
  // Already saved when the process died, so the mark does not depend on an answer from the host.
  assert.equal(next.registry.mustGet(repo.id).contribution?.creationAttempted, true);
  await next.contributions.discover(repo.id);
  await next.click();
  assert.match(next.notes().at(-1) ?? '', /ada\/Web.*No create request was repeated/);
  assert.deepEqual([made(), github.all.length, pushUrls()], [1, 2, [FORK]]);
});

test('a refused fork may be asked for again, one that nobody confirmed may not', async (t) => {
  const { github, home, repo, made } = await world(t);
  await home.contributions.discover(repo.id);
  // A 403 is a clear no, so the mark is taken back and the same card can ask again.
  github.meet(/^POST .*\/forks$/, () => ({ status: 403, body: { message: 'Forking is off' } }));
  await home.click();
  assert.deepEqual([made(), home.registry.mustGet(repo.id).contribution?.creationAttempted], [1, false]);
  // No answer leaves open whether a fork was made. The second click therefore sends request number
  // 2, and the third sends none.
  github.meet(/^POST .*\/forks$/, () => undefined);
  await home.click();
  await home.click();
  assert.equal(made(), 2);
  assert.match(home.notes().at(-1) ?? '', /No create request was repeated/);
  assert.equal(home.registry.mustGet(repo.id).contribution?.creationAttempted, true);
});

test('a click on a card of another address makes nothing, and that card goes', async (t) => {
  const { github, home, repo, made } = await world(t);
  github.make('acme/other');
  await home.contributions.discover(repo.id);
  const [old = ''] = home.cards.keys();
  // The card's id carries a digest of project, fork and destination, so it no longer fits once the
  // origin is another project.
  await home.registry.configure(repo.id, { origin: 'https://github.com/acme/other' });
  await home.contributions.answer(old);
  assert.deepEqual([made(), home.registry.mustGet(repo.id).origin], [0, 'https://github.com/acme/other']);
  await home.contributions.follow(repo.id);
  // The one card left is a new one, for the new address.
  assert.deepEqual([home.cards.size, home.cards.has(old)], [1, false]);
});

test('the captain’s own fork is known as the host spells it', async (t) => {
  const { github, home, made } = await world(t);
  const [web] = github.all;
  github.make('ada/Web', {}, web);
  const { repo } = await home.registry.setup({
    kind: 'clone',
    origin: 'https://github.com/ADA/WEB.git',
    name: 'mine',
  });
  await home.contributions.discover(repo.id);
  const { contribution } = home.registry.mustGet(repo.id);
  // A destination of null means that the work stays in the fork.
  assert.deepEqual([contribution?.fork?.fullName, contribution?.destination], ['ada/Web', null]);
  await home.registry.configure(repo.id, { origin: FORK });
  assert.deepEqual(home.registry.mustGet(repo.id).contribution, contribution);
  assert.deepEqual([home.cards.size, made()], [0, 0]);
});

test('work on the captain’s own fork goes where they chose, once no task is under way', async (t) => {
  const { github, home, made, again } = await world(t);
  const [web] = github.all;
  github.make('ada/Web', {}, web);
  const { repo } = await home.registry.setup({ kind: 'clone', origin: FORK, name: 'mine' });
  // Has to come before any choice, which is refused while the record names no fork.
  await home.contributions.discover(repo.id);
  const { tasks } = home;
  const worktreeDir = join(folder, 'copy-of-fork');
  const branch = 'zw/task-a';
  git(repo.path, 'worktree', 'add', '-q', '-b', branch, worktreeDir);
  tasks.create({ id: 'a', title: 'Better page', prompt: '', repoId: repo.id });
  tasks.starts.claimForDispatch('a');
  const copy = { repoDir: repo.path, worktreeDir, branch };
  // From here the task is live with a working copy, which makes every change of destination wait.
  tasks.starts.dispatch('a', { ...copy, accountId: null, assignee: 'crewmate 1' });
  const stands = ({ registry }: typeof home) => {
    const { origin, contribution } = registry.mustGet(repo.id);
    const urls = ['fetch', 'push'].map((way) =>
      git(repo.path, 'remote', 'get-url', ...(way === 'push' ? ['--push'] : []), 'origin'),
    );
    // In order: recorded origin, fetch address, push address, destination, and the project that a
    // waiting change leads to.
    return [origin, ...urls, contribution?.destination, contribution?.next?.fullName];
  };
  const inFork = [FORK, FORK, FORK, null];

  await home.destinations.choose(repo.id, 'upstream');
  assert.deepEqual(stands(home), [...inFork, 'acme/Web']);
  // Work goes to the fork already, so this choice just drops the waiting change.
  await home.destinations.choose(repo.id, 'fork');
  assert.deepEqual(stands(home), [...inFork, undefined]);
  await home.destinations.choose(repo.id, 'upstream');
  // Closing is not enough: a closed task whose working copy remains still holds the change back.
  tasks.close('a', { status: 'done', reason: 'merged', actor: 'host' });
  assert.deepEqual(stands(home), [...inFork, 'acme/Web'], 'its working copy is still there');

  const next = again();
  git(repo.path, 'worktree', 'remove', worktreeDir);
  // The wait looks at the task records, not at the disk, so removing the folder has to be recorded
  // too.
  next.tasks.placement.markWorkspaceRemoved('a');
  // The change runs in the background with nothing to await. Its note is sent after git and the
  // record are done, so the checks below can rely on both.
  await t.waitFor(() => assert.match(next.notes().at(-1) ?? '', /original project now, acme\/Web/), {
    timeout: 20_000,
  });
  assert.deepEqual(stands(next), [PROJECT, PROJECT, FORK, 'upstream', undefined]);
  const { source, owner } = repoLocation(next.registry.mustGet(repo.id)) ?? {};
  assert.deepEqual([owner, source?.fullName], ['acme', 'ada/Web']);
  await next.contributions.discover(repo.id);
  assert.deepEqual([next.cards.size, made()], [0, 0]);

  // With no task under way, choose carries the change out before it resolves, and no polling is
  // needed.
  await next.destinations.choose(repo.id, 'fork');
  assert.deepEqual(stands(next), [...inFork, undefined]);
});
