import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { mergingHome } from '../../../../test/standins/mergingHome.ts';

const MERGE = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;

test('the app merges for the captain until they take that back; from then on only their click does', async (t) => {
  const home = await mergingHome(t);
  const { web, services, github, repo } = home;
  await services.repoRegistry.configure(repo.id, { autonomy: true });
  const { cards, crewmateCards, tasks, cardActions, settling } = services;
  const { kept, approvals } = settling;
  // Counts merge requests that reached the forge, not task states, so a merge sent by mistake
  // shows up even when the task stays open.
  const sent = () => github.requests.filter(({ asked }) => /^PUT .*\/merge/.test(asked)).length;
  const approval = (id: string) => tasks.get(id)?.delivery?.mergeAuthorization;
  const buttons = (cardId: string) => cards.get(cardId)?.actions.map(({ id }) => id) ?? [];
  const offers = (taskId: string, headSha: string) => {
    const card = { title: 'Merge it', body: '<p>Done.</p>', actions: [MERGE] };
    const cardId = crewmateCards.emitCrewmateCard(taskId, card, 'crewmate 1', { card, headSha });
    cards.closeOut({ actor: 'crewmate', taskId });
    return cardId;
  };
  const runs = async (id: string) => {
    // Somebody else may hold the task or take it first, so this waits for the holder to go and
    // runs again as long as the answer is contention.
    do while (settling.exclusion.holder(id) !== undefined) await setTimeout(20);
    while ((await kept.runMergeAuthorization(id))?.contention);
  };

  const { head } = await home.delivers('t1', { 'a.txt': 'hello' });
  web.check(head, { name: 'test' });
  const first = offers('t1', head);
  await home.home.until(() => approval('t1')?.waiting?.on === 'checks');
  // The app's yes took the buttons off the card while the check is still running.
  assert.deepEqual([approval('t1')?.issuer, buttons(first)], ['autonomy', []]);
  // A host that doesn't answer once has refused nothing.
  github.meet(/^GET .*\/pulls\/\d+$/, () => undefined);
  await runs('t1');
  assert.equal(approval('t1')?.status, 'standing');

  approvals.revokeMergeAuthorization('t1', 'the captain withdrew it');
  web.check(head, { name: 'test', conclusion: 'success' });
  // Taking the yes back gives the first card its button again, although the check has passed by
  // now.
  assert.deepEqual(buttons(first).includes('merge'), true);
  const second = offers('t1', head);
  await home.home.until(() => buttons(second).includes('merge'));
  // Leaves time for an unwanted merge to happen, since the next assertion is that none was sent.
  await setTimeout(500);
  await runs('t1');
  assert.deepEqual([sent(), approval('t1')?.status], [0, 'revoked']);
  await cardActions.act(second, 'merge');
  await home.home.until(() => tasks.get('t1')?.status === 'done');
  assert.equal(sent(), 1);

  // A yes of the app's own goes with its card, and with the leave to merge by itself.
  const grounds: Readonly<Record<string, (cardId: string) => unknown>> = {
    // The keys are also the task ids, hence the task id 'card' here. This case must come before
    // 'leave', which turns off the autonomy that both need at their start.
    card: (cardId) => cards.close(cardId, { actor: 'crewmate', taskId: 'card' }, 'It was too early.'),
    leave: () => services.repoRegistry.configure(repo.id, { autonomy: false }),
  };
  for (const [id, goes] of Object.entries(grounds)) {
    const made = await home.delivers(id, { [id]: 'work' });
    web.check(made.head, { name: 'test' });
    const cardId = offers(id, made.head);
    await home.home.until(() => approval(id)?.waiting?.on === 'checks');
    web.check(made.head, { name: 'test', conclusion: 'success' });
    await goes(cardId);
    await runs(id);
    assert.equal(approval(id)?.status, 'invalidated', id);
  }
  // Still the one merge that the captain clicked: neither lost yes led to a request.
  assert.equal(sent(), 1);

  // The project lets the app merge only once the card is up, and the app ends before it has looked.
  const later = await home.delivers('t2', { 'b.txt': 'hello' });
  web.check(later.head, { name: 'test', conclusion: 'success' });
  // Autonomy is still off from the 'leave' case, so the card keeps its button.
  assert.deepEqual(buttons(offers('t2', later.head)), ['merge']);
  await services.repoRegistry.configure(repo.id, { autonomy: true });
  await home.restart();
  await home.home.until(() => home.services.tasks.get('t2')?.status === 'done');
  // Its yes was invalidated, and turning autonomy on again doesn't revive it.
  assert.equal(home.services.tasks.get('leave')?.status, 'active');
  assert.equal(sent(), 2);
});
