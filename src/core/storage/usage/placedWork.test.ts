/*
 * Checks on an in-memory database which tasks count as placed work, what each used on its account,
 * and where the bounds of a usage window lie.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInMemoryDatabase } from '../database.ts';
import { DecisionStore } from '../decisionStore.ts';
import { placedWork } from './placedWork.ts';
import { UsageStore } from './usageStore.ts';

test('running tasks count on the account that was last chosen for them, with what tasks used there', () => {
  const db = openInMemoryDatabase();
  const tasks = db.prepare(
    `INSERT INTO tasks (id, kind, key, status, activity, title, created_at) VALUES (?, 'work', ?, ?, ?, '', 0)`,
  );
  const decisions = new DecisionStore(db, () => 1);
  const usage = new UsageStore(db);
  for (const [id, status, activity] of [
    ['runs', 'active', 'running'],
    ['starts', 'active', 'starting'],
    ['rests', 'active', 'idle'],
    ['done', 'done', null],
    ['nowhere', 'active', 'running'],
  ] as const) {
    tasks.run(id, id, status, activity);
    decisions.recordAccount({ taskId: id, provider: 'xai', accountId: 'first', reasons: [] });
    // The later decision replaces 'first'. For 'nowhere' it names no account, and the task must
    // then drop out instead of falling back to the earlier one.
    const accountId = id === 'nowhere' ? null : 'last';
    decisions.recordAccount({ taskId: id, provider: 'xai', accountId, reasons: [] });
  }
  const used = { at: 10, accountId: 'last', usage: { input: 10, output: 2, cacheRead: 100 } };
  usage.record({ ...used, taskId: 'runs' });
  usage.record({ ...used, taskId: 'runs' });
  usage.record({ ...used, taskId: 'steerwright' });
  usage.record({ ...used, taskId: 'done', at: 4 });
  const { work, samples } = placedWork(db, { since: 5 });
  assert.deepEqual(work, [
    { taskId: 'runs', accountId: 'last' },
    { taskId: 'starts', accountId: 'last' },
  ]);
  // One record weighs 10 + 5 × 2 + 0.1 × 100 = 30, and 'runs' has two. The record at 4 lies before
  // `since`.
  assert.deepEqual(samples, [{ accountId: 'last', used: 60 }]);
  // The window leaves out its start and includes its end: three records at 10 give 90, the one at
  // 4 none.
  assert.deepEqual([usage.usedOn('last', 4, 10), usage.usedOn('last', 10, 20)], [90, 0]);
});
