import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commit, git } from './standins/gitRepos.ts';
import { mergingHome } from './standins/mergingHome.ts';
import { offerMerge } from './standins/offerMerge.ts';

type Home = Awaited<ReturnType<typeof mergingHome>>;

/** A task whose crewmate pushed this work in a project that merges in batches, with its merge card up. */
async function offers(
  { home, repo, services, web }: Home,
  id: string,
  files: Readonly<Record<string, string>>,
) {
  const { tasks } = services;
  await home.commission(id, `Do ${id}.`, repo.path, undefined, {}, repo.id);
  await home.until(() => home.activity(id) === 'idle');
  const { branch, worktreeDir } = tasks.graph.mustResolve(id);
  const head = commit(worktreeDir, files, `Work of ${id}`);
  git(worktreeDir, 'push', '-q', web.dir, `HEAD:${branch}`);
  tasks.delivery.recordCheckFacts(id, { headSha: head });
  web.check(head, { name: 'test', conclusion: 'success' });
  return { head, card: offerMerge(services, id, head) };
}

test('approved changes of a batched project go in together, one commit each', {
  timeout: 240_000,
}, async (t) => {
  const home = await mergingHome(t);
  const { services, web, repo } = home;
  await services.repoRegistry.configure(repo.id, { delivery: 'queue-pr' });
  const { batches, cardActions, tasks } = services;
  const first = await offers(home, 'one', { 'one.txt': '1\n' });
  const second = await offers(home, 'two', { 'two.txt': '2\n' });
  const clash = await offers(home, 'three', { 'two.txt': 'Other words\n' });

  for (const { card } of [first, second, clash]) await cardActions.act(card, 'merge');
  await home.home.until(() => batches.record(repo.id).line.length === 3);
  assert.equal(tasks.get('one')?.delivery?.queueStatus?.kind, 'waiting');
  assert.equal(web.pulls.length, 0, 'no change opens a pull request of its own');

  await batches.passOver(repo.id);
  const open = batches.open(repo.id);
  assert.deepEqual(
    open?.members.map(({ taskId }) => taskId),
    ['one', 'two'],
  );
  assert.equal(web.pulls[0]?.title, 'merge 2 approved changes');
  assert.equal(batches.standing(repo.id, 'three', clash.head)?.state, 'left-out');

  await batches.passOver(repo.id);
  assert.equal(web.pulls[0]?.state, 'open', 'no check has run on it yet');
  web.check(open?.head ?? '', { name: 'test', conclusion: 'success' });
  await batches.passOver(repo.id);
  await home.home.until(() => tasks.get('two')?.status === 'done');
  assert.deepEqual([tasks.get('one')?.closedReason, tasks.get('two')?.closedReason], ['merged', 'merged']);
  const log = git(web.dir, 'log', '--format=%s', 'main').split('\n');
  assert.deepEqual(
    log.slice(0, 2),
    ['two', 'one'].map((id) => tasks.get(id)?.title),
  );
  assert.equal(tasks.get('three')?.status, 'active');
  assert.equal(batches.open(repo.id), undefined);
});
