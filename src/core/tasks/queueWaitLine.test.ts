/*
 * Leads one task through a series of waits and checks the sentence and the starting time of each.
 * The clock is set by hand before every act, so `since` shows which act began the wait. The steps
 * build on each other and can't be reordered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { queueWaitLine } from './queueWaitLine.ts';

test('an unstarted task says what it waits for, since that wait began', () => {
  const tasks = new TestTasks();
  const wait = (id: string) => queueWaitLine(tasks.task(id), tasks.service.graph);
  const at = (now: number, act: () => unknown) => {
    tasks.now = now;
    act();
  };
  const { graph, placement, starts } = tasks.service;
  const go = 'Waiting for the steerwright’s go';
  at(10, () => tasks.file('t1', { startPolicy: 'on-request' }));
  // A rename doesn't touch the wait, so it still counts from 10, also after the restart below.
  at(20, () => tasks.service.updateFields('t1', { title: 'Renamed' }, 'steerwright'));
  assert.deepEqual(wait('t1'), { line: go, since: 10 });
  tasks.restart();
  assert.deepEqual(wait('t1'), { line: go, since: 10 });

  at(30, () => tasks.file('first', { startPolicy: 'on-request' }));
  at(31, () => tasks.file('second', { startPolicy: 'on-request' }));
  at(40, () => graph.link('first', 't1', 'blocks', 'steerwright'));
  // A second blocker at 50 leaves the kind of wait as it was, so the time stays at 40.
  at(50, () => graph.link('second', 't1', 'blocks', 'steerwright'));
  assert.deepEqual(wait('t1'), { line: 'Waiting for SCR-2 and SCR-3', since: 40 });
  at(60, () => tasks.service.close('first', { status: 'dropped', reason: 'cancelled', actor: 'captain' }));
  assert.deepEqual(wait('t1'), { line: 'Waiting for SCR-2 (dropped) and SCR-3', since: 40 });
  // The dropped task still blocks after this one is done. Only the unlink at 80 ends the wait, and
  // the next one starts there.
  at(70, () => tasks.close('second'));
  at(80, () => graph.unlink('first', 't1', 'blocks', 'steerwright'));
  assert.deepEqual(wait('t1'), { line: go, since: 80 });

  at(90, () => tasks.file('part', { parentId: 't1' }));
  assert.deepEqual(wait('t1'), { line: 'Waiting for its parts', since: 90 });
  at(95, () => tasks.close('part'));
  at(100, () => placement.setHold('t1', { kind: 'at-time', until: 900, reason: 'after lunch' }));
  // Only the reason differs. A gate is told apart by kind, ref and `until`, so this is the same
  // wait and it keeps its 100.
  at(110, () => placement.setHold('t1', { kind: 'at-time', until: 900, reason: 'later' }));
  assert.deepEqual(wait('t1'), { line: 'Waiting for its start time', since: 100 });
  at(120, () => placement.setHold('t1', null));
  assert.deepEqual(wait('t1'), { line: go, since: 120 });

  // A task with a start attempt under way waits for nothing.
  at(130, () => starts.beginStartAttempt('t1'));
  assert.equal(wait('t1'), undefined);
  at(140, () => {
    starts.claimForDispatch('t1');
    starts.returnStart('t1', { kind: 'failed', reason: 'the folder is gone' });
  });
  assert.deepEqual(wait('t1'), { line: 'Could not start. the folder is gone', since: 140 });

  at(150, () => {
    tasks.service.delivery.recordCourse('t1', { captainWait: { at: 150 } });
    // The gate is settled after the course is recorded. A gate counts before a failed start, so
    // its line replaces the one above.
    placement.settleGate('t1');
  });
  assert.deepEqual(wait('t1'), { line: 'Waiting for your decision', since: 150 });
});
