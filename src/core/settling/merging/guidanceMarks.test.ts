/*
 * Checks through `KeptApproval` and an in-memory task how guidance marks move when a front
 * approval and a queued one were taken at different times. Both holds raise the front approval's
 * mark, only the second raises the queued one's.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approval } from '../../../../test/standins/approvals.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { approvalsOf } from '../../../shared/records/mergeApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { KeptApproval } from './keptApproval.ts';

test('what a crewmate declares of the captain’s words holds for every approval that they hold', () => {
  const tasks = new TestTasks();
  tasks.file('t1');
  // The host carries just what these calls reach. Each hold also starts a queue removal in the
  // background, which reads `crew.sessions.isClosing` and then calls `removeQueuedApproval`.
  const approvals = new KeptApproval({
    ...{ tasks: tasks.service, now: () => tasks.now, repoOf: () => undefined },
    crew: { sessions: { isClosing: false } },
    merges: { removeQueuedApproval: async () => {} },
  } as unknown as SettleServiceHost);
  const marks = () =>
    approvalsOf(tasks.task('t1').delivery).map(({ guidance }) => [guidance?.latest, guidance?.declared]);
  const { target } = approval();
  approvals.take('t1', approval());
  assert.equal(approvals.holdForGuidance('t1'), 1);
  // Another PR number makes this a different pull, so it queues behind the first approval instead
  // of replacing it.
  approvals.take('t1', approval({ id: 'second', target: { ...target, prNumber: 8 } }));
  assert.equal(approvals.holdForGuidance('t1'), 2);
  approvals.declareGuidance('t1', 1);
  // The second one was given after those words.
  assert.deepEqual(marks(), [
    [2, 1],
    [1, 0],
  ]);
  approvals.declareGuidance('t1', 2);
  assert.deepEqual(marks(), [
    [2, 2],
    [1, 1],
  ]);
});
