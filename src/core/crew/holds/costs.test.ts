/*
 * Runs the cost limits on stores over a test database, with a task `t1` and its part `t2`, whose
 * spending adds up. The tests follow a hold from the first overspend through changed limits,
 * sweeps, closing and being put aside. They look at both the hold and the card on `t1`, since the
 * two have to come and go together.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { TestCards } from '../../../../test/standins/testCards.ts';
import type { CostLimit } from '../../../shared/records/costLimit.ts';
import type { CardClick, ClickOutcome } from '../../cards/cardClick.ts';
import { CostStore } from '../../storage/costStore.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { UsageStore } from '../../storage/usage/usageStore.ts';
import { costCardId } from './costCard.ts';
import { CostLimits } from './costs.ts';

/** A task "t1" that a crewmate works on, with a part "t2". */
function spending(t: TestContext) {
  const world = new TestCards(t);
  const { service, db } = world.tasks;
  const now = () => world.tasks.now;
  const usage = new UsageStore(db);
  // Read afresh at each check, so a test changes the limits by assigning here.
  const said: { project: CostLimit | null; app: boolean } = { project: null, app: true };
  world.tasks.addRepo('r1', 'PRJ');
  world.tasks.file('t1', { repoId: 'r1' });
  world.tasks.file('t2', { repoId: 'r1', parentId: 't1' });
  for (const id of ['t1', 't2']) service.starts.claimForDispatch(id);
  const limits = new CostLimits({
    tasks: service,
    costs: new CostStore(db, now),
    repos: { get: () => ({ costLimit: said.project }) },
    asksByDefault: () => said.app,
    hostCards: world.cards.hostCards,
    inbox: new InboxStore(db, now),
    runtimes: new Map(),
    serveLane: async () => {},
  });
  // The usage goes in first, because `recorded` sums what is stored and isn't given the cost.
  const spend = (taskId: string, cost: number) => {
    usage.record({ taskId, at: now(), usage: { cost } });
    limits.recorded(taskId);
  };
  return { world, limits, said, spend, isAsked: () => world.cards.has(costCardId('t1')) };
}

test('a task asks once it and its parts have spent more than the nearest limit', (t) => {
  const { limits, said, spend, isAsked } = spending(t);
  spend('t1', 40);
  assert.equal(isAsked(), false);
  // 40 + 12 = 52 passes the app's 50, though neither does alone, and the hold lands on the parent.
  spend('t2', 12);
  assert.deepEqual(limits.heldBy('t2'), { taskId: 't1', spentUsd: 52, limitUsd: 50 });
  assert.equal(isAsked(), true);
  // The rows build on each other, with 52 spent throughout: 60 lets go, 51 holds again, and the
  // task's own 51.5 outranks the project's 51 and still holds. The 75 is set through the part but
  // kept for `t1`.
  const cases: readonly (readonly [change: () => unknown, source: string, isHeld: boolean])[] = [
    [() => Object.assign(said, { project: { usd: 60 } }), 'project', false],
    [() => Object.assign(said, { project: { usd: 51 } }), 'project', true],
    [() => limits.setTaskLimit('t1', { usd: 51.5 }), 'task', true],
    [() => limits.setTaskLimit('t2', { usd: 75 }), 'task', false],
    [() => limits.setTaskLimit('t1', { none: true }), 'task', false],
  ];
  for (const [change, source, isHeld] of cases) {
    change();
    limits.checkAll();
    assert.deepEqual([limits.costOf('t2')?.source, isAsked()], [source, isHeld]);
    assert.equal(limits.laneHold('t1') !== undefined, isHeld);
  }
  spend('t1', 200);
  assert.equal(isAsked(), false);
});

test('what holds no longer is let go by the next pass, and a closed task holds nothing', (t) => {
  const { world, limits, said, spend, isAsked } = spending(t);
  spend('t1', 51);
  said.app = false;
  limits.sweep();
  assert.deepEqual([isAsked(), limits.heldBy('t1')], [false, undefined]);
  said.app = true;
  spend('t2', 1);
  assert.equal(isAsked(), true);
  for (const id of ['t2', 't1']) {
    world.tasks.service.close(id, { status: 'dropped', reason: 'cancelled', actor: 'captain' });
  }
  // A closed task has no holder, so the sweep lifts its hold without looking at the sum.
  limits.sweep();
  assert.deepEqual([isAsked(), limits.heldBy('t1'), limits.heldBy('t2')], [false, undefined, undefined]);
});

test('work that was put aside at its limit asks again only once it goes on', (t) => {
  const { world, limits, spend, isAsked } = spending(t);
  spend('t2', 60);
  const click = { card: world.cards.shown(costCardId('t1')) } as CardClick;
  const stop = limits.cardOf('t1')?.actions.find(({ id }) => id === 'stop-here')?.press;
  // Puts both tasks aside and clears the hold, but leaves the card, which the next line withdraws.
  (stop?.(click) as ClickOutcome | undefined)?.alongside?.();
  world.cards.hostCards.withdrawHostCard(costCardId('t1'), 'chosen');
  // The call that ran on, and the app's next start.
  spend('t2', 1);
  // 61 is over 50, yet no hold returns while all work under `t1` is put aside and no turn runs.
  limits.checkAll();
  assert.deepEqual([isAsked(), limits.heldBy('t1')], [false, undefined]);
  // Taking up the part alone is enough, since a single active task out of the backlog lets the
  // holder ask again.
  world.tasks.service.starts.setQueued('t2', 'queue-task', { actor: 'captain' });
  spend('t2', 1);
  assert.equal(isAsked(), true);
});
