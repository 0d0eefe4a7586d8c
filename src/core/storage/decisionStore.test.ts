/*
 * Checks the decision store against a real in-memory database with a fixed clock, so that recorded
 * times can be compared exactly. One test reads the tables directly to see which columns a
 * decision fills; the other goes through the store's own methods.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInMemoryDatabase } from './database.ts';
import { DecisionStore } from './decisionStore.ts';

test("an account decision stands with its task's and among all decisions", () => {
  const db = openInMemoryDatabase();
  const decisions = new DecisionStore(db, () => 5);
  const seat = { taskId: 'steerwright', provider: 'xai' } as const;
  decisions.recordAccount({ ...seat, accountId: 'a', reasons: ['seat rebound'], facts: { pinned: true } });
  // Without `facts` the column must hold SQL null, not an empty object; a null account is still a
  // decision and gets its row.
  decisions.recordAccount({ ...seat, accountId: null, reasons: [] });
  const rows = (sql: string) =>
    db
      .prepare(sql)
      .all()
      .map((row) => Object.values(row));
  assert.deepEqual(rows('SELECT at, task_id, provider, account_id, reasons_json FROM account_decisions'), [
    [5, 'steerwright', 'xai', 'a', '["seat rebound"]'],
    [5, 'steerwright', 'xai', null, '[]'],
  ]);
  assert.deepEqual(rows('SELECT at, kind, task_id, facts_json FROM decisions'), [
    [5, 'account', 'steerwright', '{"pinned":true}'],
    [5, 'account', 'steerwright', null],
  ]);
});

test('what was decided of a report is kept with what came of it, and can be said to have been wrong', () => {
  const clock = { now: 5 };
  const decisions = new DecisionStore(openInMemoryDatabase(), () => clock.now);
  const quiet = { taskId: 't1', rule: 'still-moving', verdict: 'routine', summary: 'a job runs.' } as const;
  const told = { taskId: 't1', rule: 'stopped', verdict: 'captain', summary: 'it has stopped.' } as const;
  // No outcome is recorded yet, so the update matches no row and answers false.
  assert.equal(decisions.flagMissedEscalation('t1', 'Tell me'), false);
  decisions.recordSupervision(quiet);
  decisions.recordSupervision(told);
  const failing = () => {
    throw new Error('no room');
  };
  // The outcome is inserted before `failing` runs, so its throw has to roll the row back:
  // "waited-on" is absent from the list below.
  assert.throws(() => decisions.recordSupervision({ ...told, rule: 'waited-on' }, failing), /no room/);
  // The newest outcome is the captain's, yet the note lands on the older routine one. Both have
  // time 5, so the order comes from the ids.
  assert.equal(decisions.flagMissedEscalation('t1', 'Tell me'), true);
  assert.deepEqual(decisions.recentSupervision(9), [
    { ...told, at: 5 },
    { ...quiet, at: 5, missed: 'Tell me' },
  ]);
});
