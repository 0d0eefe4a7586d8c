/*
 * Checks what taskWaits lists for a task, given its record and facts that are known outside it,
 * such as a running job or who holds it. Each wait carries the time it began. The service writes
 * the record's part, and small helpers read the task anew for each check, so a write shows in the
 * next one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { queueWaitLine } from './queueWaitLine.ts';
import { taskWaits, type WaitingRecord } from './taskWaits.ts';

/**
 * Spreading over this is shallow: a case that gives facts replaces them whole and has to repeat
 * timerOwned.
 */
const nothing: WaitingRecord = { heldBy: [], facts: { timerOwned: false } };
const onDemo = [{ id: 'x', key: 'DEMO-38', since: 5 }];

test('a task at work lists all that it waits for side by side, each since it began', () => {
  const tasks = new TestTasks();
  tasks.file('t1', { status: 'active' });
  const { delivery, placement } = tasks.service;
  const waits = (known: Partial<WaitingRecord> = {}) =>
    taskWaits(tasks.task('t1'), { ...nothing, ...known }).map(({ id, since }) => [id, since]);
  assert.deepEqual(waits(), []);
  const checkBack = { at: 12, until: 90, waitingFor: 'the nightly build' };
  delivery.recordCheckFacts('t1', { headSha: 'b', ciWatch: { head: 'b', since: 7 }, checkBack });
  // The checks count because the watched head "b" is the task's head too. The timer's 12 is when
  // the check-back was set, not the 90 it runs to.
  assert.deepEqual(waits({ heldBy: onDemo, facts: { job: { since: 9 }, timerOwned: true } }), [
    ['dependency:x', 5],
    ['checks', 7],
    ['job', 9],
    ['timer', 12],
  ]);
  // The time has passed, and the version that was watched is no longer the task's.
  delivery.recordCheckFacts('t1', { headSha: 'c' });
  assert.deepEqual(waits(), []);
  const hold = { provider: 'xAI', since: 3 };
  assert.deepEqual(waits({ facts: { timerOwned: false, hold } }), [['access', 3]]);

  // The decision keeps its time, whoever has it just now.
  delivery.recordCourse('t1', { captainWait: { at: 20 } });
  placement.settleGate('t1');
  // The recorded 20 wins over the later 25.
  assert.deepEqual(waits({ facts: { timerOwned: false, askedAt: 25 } }), [['decision', 20]]);
  assert.deepEqual(waits({ posture: { state: 'idle', reason: 'captain' } }), [['decision', 20]]);
  tasks.close('t1');
  assert.deepEqual(waits({ heldBy: onDemo }), []);
});

test('an unstarted task waits for what holds its start, and else for somebody’s word', () => {
  const tasks = new TestTasks();
  tasks.now = 10;
  tasks.file('first', { startPolicy: 'on-request' });
  tasks.file('t1', { startPolicy: 'on-request' });
  const waits = (known: Partial<WaitingRecord> = {}) => {
    const task = tasks.task('t1');
    return taskWaits(task, { ...nothing, queueWait: queueWaitLine(task, tasks.service.graph), ...known });
  };
  const go = { id: 'start', kind: 'start', label: 'Waiting for the steerwright’s go', since: 10 };
  assert.deepEqual(waits(), [go]);
  tasks.service.graph.link('first', 't1', 'blocks', 'steerwright');
  const dependency = { id: 'dependency:x', kind: 'dependency', label: 'DEMO-38', since: 5 };
  // The hold replaces the wait for a go. Its label and time come from heldBy, not from the link.
  assert.deepEqual(waits({ heldBy: onDemo }), [dependency]);
  tasks.service.starts.beginStartAttempt('t1');
  // A begun attempt ends the waiting, although the link still stands.
  assert.deepEqual(waits(), []);
});
