/*
 * Drives the start of a task through its whole life: claimed, dispatched, handed back, queued,
 * stopped, dropped and filed again. Each test builds its own TestTasks, calls the service as the
 * program would, and then reads the stored record, its timeline or the ready list. Time moves only
 * where a test raises `now`, so exact timestamps can be compared. Keys such as SCR-1 follow the
 * order of filing, which is why that order matters in the tests that match messages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { DROPPED_BEFORE_START_ACTIVITY, NO_LONGER_WANTED } from '../../shared/words/taskDrop.ts';
import { signInGate } from './signInGate.ts';
import type { Dispatch, DropReview } from './starts.ts';

const COPY: Dispatch = {
  repoDir: '/web',
  worktreeDir: '/copies/a',
  branch: 'zw/task-a',
  accountId: 'account',
  assignee: 'crewmate 1',
};
/**
 * A review in which the captain saw nothing attached, so a single live waiter is enough to refuse
 * the drop.
 */
const NOTHING: DropReview = { parts: [], waiting: [], underway: [] };
const captain = { actor: 'captain', via: 'click' } as const;

test('one start claims an open task, and its record says where and on what it runs', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { starts, graph } = tasks.service;
  // The first claim turns the status from open to active, and the second finds it no longer open.
  // That is how two callers can't both start the same task.
  assert.deepEqual([starts.claimForDispatch('a'), starts.claimForDispatch('a')], [true, false]);
  assert.deepEqual(graph.listReady(), []);
  assert.equal(tasks.lastLine('a'), 'starting');
  starts.dispatch('a', { ...COPY, model: { provider: 'acme', id: 'large' }, reasoning: 'high' });
  const { status, activity, workspaceState, model, startedAt } = tasks.task('a');
  assert.deepEqual(
    { status, activity, workspaceState, model, startedAt },
    {
      status: 'active',
      activity: 'starting',
      workspaceState: 'present',
      model: 'acme/large',
      startedAt: tasks.now,
    },
  );
  // The model is stored as provider and id joined by a slash, and the line names it only when
  // there is one. The reasoning goes into the data only together with a model.
  const line = tasks.service.timeline('a').at(-1);
  assert.equal(line?.text, 'crewmate 1 started on acme/large');
  assert.deepEqual(line?.data, {
    assignee: 'crewmate 1',
    model: 'acme/large',
    branch: 'zw/task-a',
    reasoning: 'high',
  });
  // A close can come between claim and dispatch. The dispatch then throws, while handing the start
  // back just answers false and leaves the task done.
  tasks.close('a');
  assert.throws(() => starts.dispatch('a', COPY), /closed while it was starting/);
  assert.equal(starts.returnStart('a', { kind: 'retry', text: 'nobody answered' }), false);
  assert.equal(tasks.task('a').status, 'done');
});

test('a start that comes back is unstarted work again, and each kind waits for its own thing', () => {
  const tasks = new TestTasks();
  const { starts, graph } = tasks.service;
  const gate = signInGate({ host: 'host.test', place: 'host.test' });
  for (const id of ['held', 'failed', 'retry']) {
    tasks.file(id);
    starts.beginStartAttempt(id);
    starts.claimForDispatch(id);
    starts.dispatch(id, COPY);
  }
  // Moves the clock away from the time of filing and claiming, so that waitingSince can be seen to
  // count from the return.
  tasks.now += 60_000;
  starts.returnStart('held', { kind: 'held', gate });
  starts.returnStart('failed', { kind: 'failed', reason: 'no model could take it' });
  starts.returnStart('retry', { kind: 'retry', text: 'the start was never confirmed' });
  const seen = ['held', 'failed', 'retry'].map((id) => {
    const { status, worktreeDir, workspaceState, startPolicy, waitingOn, waitingSince } = tasks.task(id);
    assert.deepEqual([status, waitingSince], ['open', tasks.now]);
    const { startedAt, assignee, model } = tasks.task(id);
    // The attempt begun above is gone too, although nobody cleared it: handing a start back ends
    // it.
    assert.deepEqual([startedAt, assignee, model, starts.startAttemptOf(id)], [null, null, null, undefined]);
    return [tasks.lastLine(id), worktreeDir, workspaceState, startPolicy, waitingOn?.split(':')[0]];
  });
  // None of the three has a session file, so none counts as begun, and 'held' and 'retry' lose
  // their copy fields. A failed start is returned before that step and keeps '/copies/a', but its
  // policy becomes on-request. Only the part of waitingOn before the first colon is compared.
  assert.deepEqual(seen, [
    ['returned to the queue - waiting for host.test sign-in', '', 'none', 'when-ready', 'gate'],
    ['returned to the queue - no model could take it', '/copies/a', 'present', 'on-request', 'failed-start'],
    ['returned to the queue - the start was never confirmed', '', 'none', 'when-ready', 'turn'],
  ]);
  assert.deepEqual(tasks.task('held').gate, gate);
  assert.deepEqual(tasks.task('failed').startNotice, { reason: 'no model could take it' });
  // The gate keeps 'held' off the list and the on-request policy keeps 'failed' off it, which
  // leaves 'retry' free to start at once.
  assert.deepEqual(
    graph.listReady().map(({ id }) => id),
    ['retry'],
  );
  // A claim asks only for an open status, not for a start policy, so on-request work can be
  // claimed. The claim also wipes the notice of the earlier failure.
  starts.claimForDispatch('failed');
  assert.equal(tasks.task('failed').startNotice, null);
});

test('work that began earlier keeps its copy and its time when another start comes back', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { starts, turns } = tasks.service;
  starts.claimForDispatch('a');
  starts.dispatch('a', COPY);
  // The session file is what makes a task count as begun. Without it, the retry below would clear
  // the start time and the copy.
  turns.setSessionFile('a', 'conversation');
  const { startedAt } = tasks.task('a');
  tasks.now += 10;
  starts.returnStart('a', { kind: 'retry', text: 'nobody answered' });
  assert.deepEqual([tasks.task('a').startedAt, tasks.task('a').worktreeDir], [startedAt, COPY.worktreeDir]);
  // The task is open again, but it still has its start time, so it no longer passes as unstarted
  // and can't be dropped this way.
  assert.equal(starts.dropUnstarted('a', { ...captain, review: NOTHING }).ok, false);
});

test('a start that was asked for shows no wait, also after a restart, until it is over', () => {
  const tasks = new TestTasks();
  tasks.file('a', { startPolicy: 'on-request' });
  tasks.file('b');
  tasks.now += 5;
  const { starts } = tasks.service;
  starts.beginStartAttempt('a');
  assert.deepEqual(starts.startAttemptOf('a'), { phase: 'preparing', since: tasks.now });
  assert.deepEqual([tasks.task('a').status, tasks.task('a').waitingOn], ['open', null]);
  starts.beginStartAttempt('b', 'checking');
  assert.deepEqual(starts.startAttemptIds(), ['a', 'b']);
  tasks.now += 5;
  starts.clearStartAttempt('b');
  tasks.close('b');
  // The attempt of 'a' is read back after the restart, so it is stored and not just kept in
  // memory. That of 'b' was cleared before.
  assert.deepEqual(tasks.restart().starts.startAttemptIds(), ['a']);
  tasks.service.starts.clearStartAttempt('a');
  // The wait counts from the end of the attempt: filed at t, begun at t+5, cleared at t+10, so
  // waitingSince is t+10.
  assert.deepEqual([tasks.task('a').waitingOn, tasks.task('a').waitingSince], ['word', tasks.now]);
});

test('work is queued and put back by the captain, whose stop holds until somebody says when it starts', () => {
  const tasks = new TestTasks();
  for (const id of ['main', 'begun']) tasks.file(id);
  tasks.file('part', { parentId: 'main' });
  const { starts } = tasks.service;
  const queued = (id: string, operation: 'queue-task' | 'unqueue-task') =>
    starts.setQueued(id, operation, { ...captain, panel: 'tasks' }).changed;
  // A filed task is when-ready from the outset, so queueing it changes nothing. Putting it back
  // changes only the policy, since work that never started gets no backlog time.
  assert.deepEqual([queued('main', 'queue-task'), queued('main', 'unqueue-task')], [false, true]);
  assert.deepEqual(tasks.service.timeline('main').at(-1)?.data, {
    startPolicy: 'on-request',
    via: 'click',
    panel: 'tasks',
  });
  // The stop is recorded whoever reports it, here 'steerwright'. It reaches down to live parts
  // that have not started, and a second call finds none left to stop.
  assert.deepEqual(starts.declareCaptainStop('main', 'steerwright'), { ok: true, changed: true });
  assert.deepEqual(starts.declareCaptainStop('main', 'steerwright'), { ok: true, changed: false });
  const stopped = (id: string) => starts.stoppedByCaptain(tasks.task(id));
  assert.deepEqual(
    [stopped('main'), stopped('part'), tasks.task('part').startPolicy],
    [true, true, 'on-request'],
  );
  // Giving the part a start policy again lifts its own stop and leaves that of its parent.
  tasks.service.updateFields('part', { startPolicy: 'when-ready' }, 'steerwright');
  assert.deepEqual([stopped('main'), stopped('part')], [true, false]);

  starts.claimForDispatch('begun');
  starts.dispatch('begun', COPY);
  assert.equal(starts.declareCaptainStop('begun', 'captain').ok, false);
  // Started work that is put back stays active and keeps its copy; it only gains a backlog time.
  // The second call finds policy and backlog time as wanted and writes nothing.
  assert.deepEqual([queued('begun', 'unqueue-task'), queued('begun', 'unqueue-task')], [true, false]);
  const { status, backlogSince, worktreeDir } = tasks.task('begun');
  assert.deepEqual([status, backlogSince, worktreeDir], ['active', tasks.now, COPY.worktreeDir]);
  // Set because the captain was the one who put it back; another actor would leave stoppedAt null.
  assert.equal(stopped('begun'), true);
  assert.deepEqual([queued('begun', 'queue-task'), tasks.task('begun').backlogSince], [true, null]);
});

test('unstarted work is dropped as the captain saw it, or not at all', () => {
  const tasks = new TestTasks();
  for (const id of ['a', 'b', 'parent']) tasks.file(id);
  tasks.file('part', { parentId: 'parent' });
  tasks.service.graph.link('a', 'b', 'blocks', 'steerwright');
  const { starts } = tasks.service;
  const drop = (id: string, review = NOTHING) => starts.dropUnstarted(id, { ...captain, review });
  // Task b waits for a, but the review lists no waiter, so the drop is refused with a text instead
  // of an exception.
  assert.deepEqual(drop('a'), { ok: false, text: '"Task b" (SCR-2) waits for SCR-1 by now. Look again.' });
  assert.match(JSON.stringify(drop('parent')), /while its child is still open/);
  assert.deepEqual([tasks.task('a').status, tasks.task('parent').status], ['open', 'open']);
  const review = { ...NOTHING, waiting: ['b'] };
  assert.deepEqual(drop('a', review), { ok: true });
  const { status, closedReason, closing } = tasks.task('a');
  assert.deepEqual([status, closedReason, closing?.note], ['dropped', 'cancelled', NO_LONGER_WANTED]);
  assert.equal(tasks.lastLine('a'), DROPPED_BEFORE_START_ACTIVITY);
  assert.deepEqual(tasks.service.timeline('a').at(-1)?.data?.review, review);
  // The state is checked before the waiters, so a repeated drop hears that the task is closed.
  assert.deepEqual(drop('a', review), { ok: false, text: '"Task a" (SCR-1) is closed already.' });
});

test('dropped work starts again as a new task, which takes over what waited for it', () => {
  const tasks = new TestTasks();
  tasks.file('parent');
  tasks.file('old', { parentId: 'parent', goal: 'Ship it', priority: 1, prompt: 'The brief' });
  tasks.file('waiter', { blockedBy: ['old'] });
  const { starts, graph } = tasks.service;
  const again = (id: string, from = 'old') =>
    starts.startAgain(from, { id, shape: { rigor_ask: 'quick' }, ...captain });
  assert.throws(() => again('new'), /"Task old" \(SCR-2\) is not closed/);
  // Closes 'old' along with its parent. The new task below ends up without a parent, though 'old'
  // had one.
  tasks.service.dropWithChildren('parent', 'no need', 'captain');
  const { key, parentId, goal, priority, prompt, startPolicy, shape } = again('new');
  assert.deepEqual(
    { key, parentId, goal, priority, prompt, startPolicy, shape },
    {
      key: 'SCR-4',
      parentId: null,
      goal: 'Ship it',
      priority: 1,
      prompt: 'The brief',
      startPolicy: 'on-request',
      shape: { rigor_ask: 'quick' },
    },
  );
  // The waiter was filed as blocked by 'old' and now waits for 'new' alone.
  assert.deepEqual(
    graph.waitingOn('waiter').map(({ id }) => id),
    ['new'],
  );
  const line = tasks.service.timeline('old').at(-1);
  assert.deepEqual(
    [line?.text, line?.data],
    ['Started again as SCR-4.', { news: true, startAgain: 'SCR-4', via: 'click' }],
  );
  // A dropped task can be replaced once; after that the refusal names the task that goes on with
  // it.
  assert.throws(() => again('newer'), /goes on as SCR-4/);
  // The parent was dropped and has no replacement, so the check gets as far as its parts, which
  // are to be started again instead.
  assert.throws(() => again('newer', 'parent'), /parts of "Task parent" \(SCR-1\) did its work/);
  tasks.file('done');
  tasks.close('done');
  assert.throws(() => again('newer', 'done'), /is done/);
  // A refusal comes before the filing, so none of the three failed calls left a task behind.
  assert.equal(tasks.service.get('newer'), undefined);
});

test('the preparation of a committed placement is noted with it, and a removed copy is not looked for', () => {
  const tasks = new TestTasks();
  tasks.file('a');
  const { placement } = tasks.service;
  // Task a was filed but never dispatched, and for such a task the call answers false.
  assert.equal(placement.beginPlacementPreparation('a'), false);
  placement.markWorkspaceRemoved('a');
  assert.equal(tasks.task('a').workspaceState, 'removed');
});
