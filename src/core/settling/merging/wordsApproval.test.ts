/*
 * Takes one task with a failing build through three states: no recorded words, words while the
 * card shows an older version, and words while card and change agree. Each call to approveByWords
 * reads the task anew, so the facts recorded between the calls decide the answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestCards } from '../../../../test/standins/testCards.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { KeptApproval } from './keptApproval.ts';
import { approveByWords } from './wordsApproval.ts';

test("the captain's recorded words approve what the merge card shows, and no failure that it offers to accept", (t) => {
  const world = new TestCards(t);
  const { cards, tasks: home } = world;
  const { service: tasks } = home;
  home.addRepo('asks', 'ASK', { autonomy: false });
  home.file('t1', { repoId: 'asks' });
  const host = { tasks, cards, now: () => home.now, repoOf: () => undefined } as unknown as SettleServiceHost;
  const approvals = new KeptApproval(host);
  const settle = () => approveByWords({ tasks, cards, approvals }, home.task('t1'), false);
  const approval = () => home.task('t1').delivery?.mergeAuthorization;
  const checks = { headSha: 'v1', items: [{ name: 'build', state: 'failure' as const }] };
  tasks.delivery.recordCheckFacts('t1', { headSha: 'v1', ci: 'red', checks });
  const merge = { kind: 'merge', after: 'close' } as const;
  world.emit({ actions: [{ id: 'merge', label: 'Merge anyway', effect: merge }] });
  tasks.delivery.recordCompletionOffer('t1', { cardId: 'card-t1-1', headSha: 'v1' });
  // Held on to now, because the approval by words takes the card down and the last step still
  // needs it.
  const offered = cards.get('card-t1-1');
  // Autonomy is off and no override is recorded, so there is neither a refusal nor an approval.
  assert.deepEqual([settle(), approval()], [undefined, undefined]);

  const override = { words: 'Merge it when you like', holds: ['asks-first'], until: 'task' } as const;
  tasks.delivery.recordPermissionRecords('t1', { override });
  tasks.delivery.recordCheckFacts('t1', { headSha: 'v2' });
  assert.match(settle() ?? '', /merge card shows v1, and the change is at v2 by now/);
  // A refusal for the version leaves the card up and records no approval.
  assert.deepEqual([approval(), cards.has('card-t1-1')], [undefined, true]);

  // Back at v1, the head matches what the card offers, and the same words now count.
  tasks.delivery.recordCheckFacts('t1', { headSha: 'v1' });
  assert.equal(settle(), undefined);
  const { issuer, fromWords, approvedHead, card, passedChecks } = approval() ?? assert.fail();
  assert.deepEqual([issuer, fromWords, approvedHead, card.id], ['captain', true, 'v1', 'card-t1-1']);
  // Words don't accept the failed build, so no passed checks are listed.
  assert.deepEqual([passedChecks, cards.has('card-t1-1')], [undefined, false]);
  // A click on the very same card does accept the failure, which shows that the difference lies in
  // how the yes was given.
  const clicked = approvals.fromCard(offered ?? assert.fail(), 'merge');
  assert.deepEqual(typeof clicked === 'string' ? clicked : clicked.passedChecks, ['build']);
});
