import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergingHome } from '../../../../test/standins/mergingHome.ts';

type Home = Awaited<ReturnType<typeof mergingHome>>;

const MERGE = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;
const sent = ({ github }: Home) => github.requests.filter(({ asked }) => /^PUT .*\/merge/.test(asked)).length;

/** The task's merge card is up, at the version that its pull request has. */
function offer({ services }: Home, taskId: string, headSha: string): string {
  const { cards, tasks } = services;
  const id = `card-${taskId}-merge`;
  const card = { taskId, author: 'crewmate', priority: 1, title: 'Merge it', meta: 'crewmate 1' } as const;
  cards.put({ ...card, id, body: '<p>Done.</p>', actions: [MERGE] });
  cards.closeOut({ actor: 'crewmate', taskId });
  tasks.delivery.recordCompletionOffer(taskId, { cardId: id, headSha });
  return id;
}

test('one click merges once, as soon as the checks let it, and closes the task', async (t) => {
  const home = await mergingHome(t);
  const { web, services } = home;
  const { head, number } = await home.delivers('t1', { 'a.txt': 'hello' });
  web.check(head, { name: 'test' });
  await services.cardActions.act(offer(home, 't1', head), 'merge');
  const delivery = () => services.tasks.get('t1')?.delivery;
  await home.home.until(() => delivery()?.mergeAuthorization?.waiting?.on === 'checks');
  assert.equal(sent(home), 0);

  web.check(head, { name: 'test', conclusion: 'success' });
  await home.restart();
  await home.home.until(() => home.services.tasks.get('t1')?.status === 'done');
  const { closedReason, delivery: merged } = home.services.tasks.get('t1') ?? {};
  assert.deepEqual(
    [closedReason, merged?.mergeAuthorization?.status, merged?.mergeAuthorization?.receipt?.head],
    ['merged', 'consumed', head],
  );
  assert.equal(sent(home), 1);
  assert.equal(web.pulls.find((pull) => pull.number === number)?.state, 'closed');
});
