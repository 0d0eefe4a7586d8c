/*
 * Checks what a sweep over started tasks tells and ends as time passes, and what a hold until a
 * time answers and leaves behind. The rig joins gates, hold rules and an inbox over one test
 * database and one clock, which a test moves by sweeping. Steers land in the same inbox that the
 * gates consult before they speak, so a later sweep shows whether a word repeats. The tests set up
 * links, deliveries or gates first, then sweep, and read the rendered words or the stored gate.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { approval } from '../../../../test/standins/approvals.ts';
import { NO_HOLD_EVENTS } from '../../../../test/standins/quietOwners.ts';
import { TestCards } from '../../../../test/standins/testCards.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { CrewGates } from './gate.ts';
import { HoldRules } from './holds.ts';

const MINUTE_MS = 60_000;

/** Started tasks whose crewmates sit idle, with a clock that the test moves. */
function crew(t: TestContext) {
  const world = new TestCards(t);
  const { tasks, cards } = world;
  const now = () => tasks.now;
  const inbox = new InboxStore(tasks.db, now);
  const gates = new CrewGates({
    ...{ tasks: tasks.service, cards, inbox, now, putOffs: { hear() {}, sweep() {} } },
    // The next sweep asks this same inbox, through `woken`, whether the word was told. A steer
    // that kept nothing would let every sweep tell it again.
    steer: (taskId, wake) => void inbox.enqueueSteerOnce(taskId, { ...wake, once: wake.once ?? '' }),
  });
  return {
    ...{ world, tasks, graph: tasks.service.graph, gates },
    rules: new HoldRules({ tasks: tasks.service, events: () => NO_HOLD_EVENTS, now }),
    start(id: string) {
      tasks.file(id);
      tasks.service.starts.claimForDispatch(id);
      tasks.service.turns.markIdle(id, tasks.now);
    },
    sweep(minutes = 1) {
      // The clock moves before the sweep, so a hold that is due exactly at the new time already
      // ends in it.
      tasks.now += minutes * MINUTE_MS;
      gates.sweep(tasks.now);
    },
    lane: (id: string) => inbox.allFor(id).map(renderWake),
  };
}

test('started work is told once of what it waits for, also where another task took that over', (t) => {
  const { tasks, graph, start, sweep, lane } = crew(t);
  tasks.file('early');
  tasks.close('early');
  // A close is news where `closedAt` is greater than `startedAt`, so the tasks below have to start
  // no earlier than this close.
  tasks.now += 1;
  for (const id of ['waits', 'one', 'two', 'other']) start(id);
  graph.link('early', 'waits', 'blocks', 'steerwright');
  graph.link('one', 'waits', 'blocks', 'steerwright');
  graph.link('other', 'waits', 'blocks', 'steerwright');
  sweep();
  assert.deepEqual(lane('waits'), [], 'what closed before the start is no news');
  // The wait on "one" moves to "two" in the same write, and that shared time is how the sweep
  // knows a moved wait from one that "two" had anyway.
  tasks.service.dropWithChildren('one', 'begun anew', 'steerwright', 'two');
  tasks.service.close('other', { status: 'dropped', reason: 'failed', actor: 'host' });
  sweep();
  // Ten hours later the same facts still stand, and nothing may be told twice.
  sweep(600);
  const [moved = '', failed = '', ...more] = lane('waits').toSorted((a) => (a.includes('place') ? -1 : 1));
  assert.match(moved, /"Task two" took the place of \S+ "Task one"/);
  assert.match(failed, /"Task other".* is dropped/);
  assert.deepEqual(more, []);
  tasks.close('two', 'merged');
  sweep();
  sweep(600);
  // The two earlier words stay in the lane, so what follows them is what the close of "two" added.
  const last = lane('waits').slice(2);
  assert.equal(last.length, 1);
  assert.match(last[0] ?? '', /"Task two".* is done\. It had taken over the work of SCR-/);
});

test('work built on an approved change hears once that it waits in line, and goes on in the meantime', (t) => {
  const { tasks, start, sweep, lane } = crew(t);
  start('base');
  start('above');
  const { delivery, placement } = tasks.service;
  const head = 'v1';
  // No task id is given here, so the sweep finds the base by its key. The head has to equal the
  // approved one, or the news would be that the base moved.
  placement.setBuiltOn('above', { key: tasks.task('base').key, branch: 'zw/task-base', head });
  delivery.recordApprovedChangeReading('base', { mergeAuthorization: approval() });
  sweep();
  assert.deepEqual(lane('above'), []);
  delivery.recordCourse('base', { queueStatus: { kind: 'waiting', words: 'Waits for the next batch.' } });
  sweep();
  sweep(600);
  const [told = '', ...more] = lane('above');
  assert.match(told, /"Task base", which your change is built on, is approved and waits in line/);
  assert.deepEqual(more, []);
});

test('a hold stands until its time, and a refused one leaves nothing', async (t) => {
  const { tasks, graph, start, sweep, rules } = crew(t);
  start('a');
  tasks.file('blocker');
  tasks.file('later', { startPolicy: 'on-request' });
  // With the clock at T this is T + 120,000 ms. The first sweep comes at T + 60,000 and leaves the
  // hold; the second comes at exactly T + 120,000 and ends it, since a time equal to now counts as
  // come.
  const until = new Date(tasks.now + 2 * MINUTE_MS).toISOString();
  const onEvent = { integration: 'gmail', event: 'message_received' };
  const refused: readonly (readonly [task: string, hold: Parameters<HoldRules['hold']>[1], words: RegExp])[] =
    [
      ['later', { until, reason: 'r' }, /is in the backlog/],
      ['a', { until, reason: 'r', onEvent }, /^Nothing connected tells "message_received" from "gmail"\.$/],
      ['a', { until: 'soon', reason: 'r' }, /"soon" is no date/],
      ['a', { until: '1970-01-01T00:00:00Z', reason: 'r' }, /has passed/],
    ];
  for (const [task, hold, words] of refused) {
    const answer = await rules.hold(task, hold);
    assert.match(answer.text, words);
    // The refusal about the event comes after the hold was placed, within one atomic write, so an
    // empty gate here shows that the write was undone.
    assert.deepEqual([answer.ok, tasks.task(task).gate], [false, null]);
  }
  assert.doesNotMatch((await rules.hold('a', { until, reason: 'r' })).text, /link/);
  graph.link('blocker', 'a', 'blocks', 'steerwright');
  const { text } = await rules.hold('a', { until, reason: 'the release' });
  assert.match(
    text,
    /^Held .*It also waits on SCR-\d+ "Task blocker" through a link, whose close wakes it\.$/,
  );
  assert.deepEqual(tasks.task('a').gate, {
    kind: 'at-time',
    until: Date.parse(until),
    reason: 'the release',
  });
  sweep();
  assert.equal(tasks.task('a').gate?.kind, 'at-time');
  sweep();
  assert.equal(tasks.task('a').gate, null);
  await rules.hold('a', { until: new Date(tasks.now + 1).toISOString(), reason: 'r' });
  assert.match((await rules.hold('a', null)).text, /^Lifted/);
  assert.equal(tasks.task('a').gate, null);
});

test('a captain gate that nothing holds any more goes, and its crewmate is idle from then on', (t) => {
  const { world, tasks, start, sweep } = crew(t);
  start('a');
  start('declared');
  const saved = tasks.db.prepare('UPDATE tasks SET gate_json = ? WHERE id = ?');
  // Written straight into the row, so the task has a captain gate with no captain's wait behind
  // it. "declared" gets its gate from a recorded wait instead, and must keep it.
  saved.run('{"kind":"captain","reason":"the CI cap"}', 'a');
  tasks.service.delivery.recordCourse('declared', { captainWait: { at: 1, reason: 'the port' } });
  tasks.service.placement.settleGate('declared');
  // No card with this id was ever emitted, so the row has lost what it stood for; the one for
  // "card-up" still has its card.
  const row = tasks.service.capture.fileDecision({ cardId: 'card-gone', title: 'Which one?' });
  world.emit({ id: 'card-up', taskId: undefined });
  const standing = tasks.service.capture.fileDecision({ cardId: 'card-up', title: 'Which one?' });
  sweep(20);
  // Idle time counts from the sweep that ended the gate, not from the start twenty minutes before.
  assert.deepEqual([tasks.task('a').gate, tasks.task('a').idleSince], [null, tasks.now]);
  assert.deepEqual(tasks.task('declared').gate, { kind: 'captain', reason: 'the port' });
  assert.equal(tasks.task(row.id).closedReason, 'superseded');
  assert.equal(tasks.task(standing.id).status, 'open');
});
