/*
 * Exercises the inbox store against real databases: on disk where a restart has to be survived, in
 * memory elsewhere. Most tests queue rows, mark them delivered, and then acknowledge them or give
 * them back, reading after each step what is due, held, spent or set aside. Time comes from a
 * clock object that a test moves by hand, so waits are checked to the millisecond without
 * sleeping. Steps within a test build on each other: the counts and moments asserted late depend
 * on the calls before them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { testFolder } from '../../../../test/standins/testCore.ts';
import type { ServedOrigin } from '../../../shared/records/servedOrigin.ts';
import { laneText, laneTurnText, RESTART_REPLAY_NOTE } from '../../wakes/renderWake.ts';
import type { TypedWake, WakeBody } from '../../wakes/wake.ts';
import { openDatabase, openInMemoryDatabase } from '../database.ts';
import { InboxStore, openInbox } from './inboxStore.ts';
import { STEERWRIGHT_RECIPIENT, SUPERVISION_RECIPIENT } from './recipients.ts';
import { INBOX_DEDUPE_WINDOW_MS } from './repeats.ts';
import { INBOX_ATTEMPT_MAX, INBOX_GRACE_MS, inboxBackoffMs } from './retryLadder.ts';

const HOUR_MS = 3_600_000;

/**
 * The store reads `clock.now` anew at each call, so a test moves time by assigning to the returned
 * object. Copying the number out would freeze the store's time.
 */
function inboxAt(start = 1_000_000) {
  const clock = { now: start };
  return { clock, inbox: new InboxStore(openInMemoryDatabase(), () => clock.now) };
}

const ids = (rows: readonly { readonly id: number }[]) => rows.map(({ id }) => id);

test('guidance outlives an outage, a restart and refusals, and is set aside only after its own attempts', (t) => {
  const folder = testFolder(t);
  const clock = { now: Date.UTC(2030, 0, 1) };
  let db = openDatabase(folder);
  let inbox = openInbox(db, () => clock.now);
  // Passes the budget of attempts, as for a task's lane. A row is missing here when it is held,
  // set aside, out of attempts or not due yet.
  const due = () => ids(inbox.pending('t1', clock.now, INBOX_ATTEMPT_MAX));
  const brief = inbox.enqueue('t1', 'Mend the cart', 't1');
  const steer = inbox.enqueue('t1', 'And its test', 't1', 'captain');
  const state = () => {
    const { attempts, cuts, failures } = inbox.get(brief) ?? assert.fail('the brief is gone');
    return { attempts, cuts, failures };
  };

  // The provider fails twice, first with an allowance that resets in two hours.
  assert.deepEqual(due(), [brief, steer]);
  inbox.markDelivered([brief, steer]);
  assert.deepEqual(due(), []);
  const since = clock.now;
  // Later than the 90 seconds that a first failure costs, so `notBefore` decides the wait: the
  // rows are absent at `reset - 1` and due at `reset`.
  const reset = since + 2 * HOUR_MS;
  inbox.releaseAfterProviderFailure([brief, steer], { notBefore: reset, refusal: 'Allowance spent' });
  assert.deepEqual(state(), { attempts: 0, cuts: 0, failures: 1 });
  clock.now = reset - 1;
  assert.deepEqual(due(), []);
  clock.now = reset;
  assert.deepEqual(due(), [brief, steer]);
  inbox.markDelivered([brief, steer]);
  // Only the brief is given back; the steer stays in flight. The same refusal comes a second time,
  // so both counts reach 2.
  const again = inbox.releaseAfterProviderFailure([brief], { notBefore: reset, refusal: 'Allowance spent' });
  assert.deepEqual(again, { failures: 2, refusals: 2 });
  assert.deepEqual(inbox.stuck('t1'), { refusal: 'Allowance spent', refusals: 2 });
  // `notBefore` is the present moment by now, so the backoff for two failures is the later of the
  // two and wins.
  assert.equal(inbox.get(brief)?.nextAttemptAt, clock.now + inboxBackoffMs(2));
  assert.deepEqual(inbox.outage('t1'), { failures: 2, since });
  // `deliverable` ignores when a row is due, so the brief shows although it backs off. The steer
  // is missing because a turn still holds it.
  assert.deepEqual(ids(inbox.deliverable('t1', INBOX_ATTEMPT_MAX)), [brief]);

  // The provider answers; a turn takes the brief, and the app stops in the middle of it.
  inbox.endOutage('t1');
  // Ending the outage also clears rows in flight. Had the held steer kept its one failure, the
  // lane would still report an outage here.
  assert.deepEqual(inbox.outage('t1'), { failures: 0, since: null });
  inbox.ack([steer]);
  assert.deepEqual(due(), [brief]);
  // The grace after a restart counts from this moment and not from the reopening 20 seconds later.
  const began = clock.now;
  inbox.markDelivered([brief]);
  db.close();
  clock.now += 20_000;
  db = openDatabase(folder);
  inbox = openInbox(db, () => clock.now);
  assert.deepEqual(ids(inbox.inFlight('t1')), [brief]);
  assert.equal(inbox.resetInFlight(), 1);
  // The cut gives the attempt back, 1 to 0, and counts in `cuts` instead, so restarts can't use up
  // a row's budget.
  assert.deepEqual(state(), { attempts: 0, cuts: 1, failures: 0 });
  assert.deepEqual(due(), []);
  clock.now = began + INBOX_GRACE_MS;
  const fresh = inbox.enqueue('t1', 'Stop at the first failure');
  assert.equal(
    laneTurnText(inbox.pending('t1')),
    `${RESTART_REPLAY_NOTE}\n\nMend the cart\n\nStop at the first failure`,
  );
  assert.equal(laneText(inbox.pending('t1')), 'Mend the cart Stop at the first failure');
  // `ack` deletes by id, whether or not a turn held the row. With this one gone, the rounds below
  // see the brief alone.
  inbox.ack([fresh]);

  // The session takes it without reading it, which costs nothing, and then refuses it for good.
  inbox.markDelivered([brief]);
  clock.now += 60_000;
  // Reparking clears the next moment and gives the attempt back. That is why the first round finds
  // the brief due at once and ends with `attempts` at 1.
  inbox.reparkUndelivered([brief]);
  for (let attempt = 1; attempt <= INBOX_ATTEMPT_MAX; attempt += 1) {
    assert.deepEqual(due(), [brief]);
    const start = clock.now;
    inbox.markDelivered([brief]);
    // On the last round `attempts` already equals the maximum, but a held row is never spent;
    // otherwise it could be set aside in the middle of its turn.
    assert.deepEqual(inbox.spent('t1', INBOX_ATTEMPT_MAX), [], 'the last attempt may still succeed');
    clock.now += 60_000;
    inbox.release([brief]);
    assert.deepEqual(state(), { attempts: attempt, cuts: 1, failures: 0 });
    // The attempt took 60 seconds, yet the wait runs from its start: the row is absent at one
    // millisecond under the grace and due at the full grace.
    clock.now = start + INBOX_GRACE_MS - 1;
    assert.deepEqual(ids(inbox.pending('t1')), []);
    clock.now += 1;
  }
  assert.deepEqual([due(), inbox.deliverable('t1', INBOX_ATTEMPT_MAX)], [[], []]);
  assert.deepEqual(ids(inbox.pending('t1')), [brief], 'a lane without a budget goes on');
  assert.deepEqual(ids(inbox.spent('t1', INBOX_ATTEMPT_MAX)), [brief]);
  inbox.markEscalated(brief);
  assert.deepEqual([inbox.pending('t1'), inbox.spent('t1', INBOX_ATTEMPT_MAX)], [[], []]);
  // A row set aside leaves `pending` and `spent` but stays on its lane, where `allFor` still lists
  // it.
  assert.deepEqual(ids(inbox.allFor('t1')), [brief]);
  db.close();
});

test('the waits after failures of the provider grow from 90 seconds to a quarter of an hour', () => {
  const waits = [1, 2, 3, 4, 5, 6, 2_000].map(inboxBackoffMs);
  // The sixth failure already waits the full quarter of an hour, and the two-thousandth waits no
  // longer.
  assert.deepEqual([waits[0], waits.at(-2), waits.at(-1)], [90_000, 900_000, 900_000]);
  assert.deepEqual(
    waits,
    waits.toSorted((a, b) => a - b),
  );
});

test('another refusal, or none, starts the count of refusals again', () => {
  const { inbox } = inboxAt();
  const id = inbox.enqueue('t1', 'Go on');
  // The fourth failure has no refusal and wipes the saved words, so the last 'b' counts as 1
  // although a 'b' came before it.
  const refusals = ['a', 'a', 'b', undefined, 'b'].map(
    (refusal) => inbox.releaseAfterProviderFailure([id], { refusal }).refusals,
  );
  assert.deepEqual(refusals, [1, 2, 1, 0, 1]);
  inbox.releaseAfterProviderFailure([id]);
  assert.deepEqual(inbox.stuck('t1'), { refusal: null, refusals: 0 });
});

test('at the start, turns that go on elsewhere keep their rows, and the retired lane moves to the steerwright', () => {
  const db = openInMemoryDatabase();
  const before = new InboxStore(db);
  const [here, away] = [before.enqueue('here', 'a'), before.enqueue('away', 'b')];
  const held = before.enqueue(SUPERVISION_RECIPIENT, 'held');
  before.markDelivered([here, away, held]);
  const waiting = before.enqueue(SUPERVISION_RECIPIENT, 'waiting');

  const inbox = openInbox(db, Date.now);
  const moved = inbox.pending(STEERWRIGHT_RECIPIENT);
  assert.deepEqual(
    moved.map(({ id, attempts, cuts }) => [id, attempts, cuts]),
    [
      [held, 0, 0],
      [waiting, 0, 0],
    ],
  );
  // Only 'here' is counted: 'away' is kept, and the held row of the retired lane was already freed
  // when `openInbox` moved it.
  assert.equal(inbox.resetInFlight(['away']), 1);
  const kept = inbox.get(away);
  assert.deepEqual([kept?.attempts, kept?.cuts, ids(inbox.inFlight('away'))], [1, 0, [away]]);
  assert.deepEqual(inbox.recipientsWithRows(), ['away', 'here', STEERWRIGHT_RECIPIENT]);
});

const exit: TypedWake = {
  facts: { kind: 'job-exit', to: 'steerwright', jobId: 'j', command: 'make', exitCode: 0 },
};
/**
 * Differs from `exit` in the order of its keys and in an empty `ways`, which the envelope drops.
 * Neither may make it news.
 */
const exitWrittenOtherwise: TypedWake = {
  facts: { exitCode: 0, command: 'make', jobId: 'j', to: 'steerwright', kind: 'job-exit' },
  ways: [],
};
const exitWithWays: TypedWake = { ...exit, ways: [{ label: 'Drop it', tool: 'settle_task', args: {} }] };

/** What is queued before, what comes then, and whether that is news. */
const REPEATS: readonly (readonly [name: string, before: readonly Queued[], then: Queued, news: boolean])[] =
  [
    ['the same words', [['same', 't1']], ['same', 't1'], false],
    ['other words', [['same', 't1']], ['changed', 't1'], true],
    ['about another task', [['same', 't1']], ['same', 't2'], true],
    ['about nothing', [['same', 't1']], ['same', undefined], true],
    [
      'about nothing again',
      [
        ['same', undefined],
        ['same', 't1'],
      ],
      ['same', undefined],
      false,
    ],
    ['from somebody else', [['same', 't1']], ['same', 't1', 'supervision'], true],
    ['on another lane', [['same', 't1']], ['same', 't1', 'agent', 'other'], true],
    [
      'after another wake',
      [
        ['same', 't1'],
        ['other', 't1'],
      ],
      ['same', 't1'],
      true,
    ],
    ['the same facts in another order', [[exit, 't1']], [exitWrittenOtherwise, 't1'], false],
    ['the same facts with a way out', [[exit, 't1']], [exitWithWays, 't1'], true],
  ];
type Queued = readonly [wake: WakeBody, ref: string | undefined, origin?: ServedOrigin, lane?: string];

for (const [name, before, then, news] of REPEATS) {
  test(`a wake is ${news ? 'news' : 'a repeat'}: ${name}`, () => {
    const { inbox } = inboxAt();
    const queue = ([wake, ref, origin = 'agent', lane = 'lane']: Queued) =>
      inbox.enqueueWake(lane, wake, origin, ref);
    // Each earlier wake must be news itself; one swallowed as a repeat would leave the case
    // testing another history than it lists.
    for (const wake of before) assert.notEqual(queue(wake), null);
    assert.equal(queue(then) !== null, news);
  });
}

test('a wake that a turn holds or has just taken in still makes the same one a repeat; acts never are', () => {
  const { inbox, clock } = inboxAt();
  const wake = (words: string) => inbox.enqueueWake('lane', words, 'agent', 't1');
  const first = inbox.enqueue('lane', 'a', 't1');
  assert.ok(inbox.enqueue('lane', 'a', 't1') > first);
  // An act is never held back as a repeat, but it leaves its hash on the row, so a wake with the
  // same words after it is one.
  assert.equal(wake('a'), null);
  inbox.markDelivered(ids(inbox.allFor('lane')));
  assert.equal(wake('a'), null);
  inbox.ack(ids(inbox.inFlight('lane')));
  assert.notEqual(wake('b'), null);
  assert.notEqual(wake('a'), null, 'b is newer');
  // Acknowledged in reverse, the newer 'a' before 'b'. The wake queued last must still count as
  // the newest, whatever the order of the ids handed in.
  inbox.ack(ids(inbox.allFor('lane')).toReversed());
  clock.now += INBOX_DEDUPE_WINDOW_MS - 1;
  assert.equal(wake('a'), null);
  // One millisecond past the window. The repeat just before queued nothing, so it did not start
  // the window again.
  clock.now += 2;
  assert.notEqual(wake('a'), null);
});

test('a fact with a name is told once for each matter, until the task is purged', () => {
  const db = openInMemoryDatabase();
  const inbox = new InboxStore(db);
  // Another `jobId` makes other facts, so the content can't make these repeats; only the shared
  // name 'job:1' can.
  const ended = (jobId: string) => ({ facts: { ...exit.facts, jobId }, once: 'job:1' }) as const;
  const tell = (jobId: string, ref?: string) => inbox.enqueueWake('lane', ended(jobId), 'agent', ref);
  inbox.enqueue('lane', ended('a'), 't1');
  // `enqueue` neither checks nor keeps the name; `enqueueWake` and `enqueueSteerOnce` keep it.
  assert.equal(inbox.woken('t1', 'job:1'), false);
  assert.notEqual(tell('b', 't1'), null);
  inbox.ack(ids(inbox.allFor('lane')));
  // A second store on the same database knows the name too, and the row's acknowledgement didn't
  // remove it: it lives in a table of its own.
  assert.equal(new InboxStore(db).woken('t1', 'job:1'), true);
  assert.equal(tell('c', 't1'), null);
  assert.notEqual(tell('c', 't2'), null);
  assert.notEqual(tell('c'), null);
  assert.equal(inbox.woken('', 'job:1'), true);

  const steer = inbox.enqueueSteerOnce('t3', ended('d'));
  assert.equal(inbox.woken('t3', 'job:1'), true);
  // `enqueueSteerOnce` keeps the name but doesn't ask for it, so a second call queues a second
  // row. Callers have to ask `woken` first.
  assert.ok(inbox.enqueueSteerOnce('t3', ended('d')) > steer);
  inbox.purgeTask('t3');
  assert.equal(inbox.woken('t3', 'job:1'), false);
  assert.equal(inbox.woken('t2', 'job:1'), true);
});

test("a closed task takes along what waits about it, but neither a turn's rows nor the captain's words", () => {
  const { inbox } = inboxAt();
  const queue = (words: string, ref: string, origin: ServedOrigin) =>
    inbox.enqueue(STEERWRIGHT_RECIPIENT, words, ref, origin);
  inbox.enqueue('t1', 'steer');
  const read = queue('read', 't1', 'agent');
  inbox.markDelivered([read]);
  queue('waiting', 't1', 'crewmate-report');
  queue('No, keep it', 't1', 'captain');
  queue('other', 't2', 'agent');
  assert.notEqual(inbox.enqueueWake(STEERWRIGHT_RECIPIENT, 'failed', 'agent', 't1'), null);
  inbox.purgeTask('t1');
  assert.notEqual(inbox.enqueueWake(STEERWRIGHT_RECIPIENT, 'closed', 'agent', 't1'), null);
  // 'waiting' and 'failed' went with the task. 'read' survived as well, but `allFor` leaves out
  // rows that a turn holds, so the next assertion looks for it in flight.
  assert.equal(laneText(inbox.allFor(STEERWRIGHT_RECIPIENT)), 'No, keep it other closed');
  assert.deepEqual(ids(inbox.inFlight(STEERWRIGHT_RECIPIENT)), [read]);
  assert.deepEqual(inbox.allFor('t1'), []);
});

test('a lane holds something undelivered about a task only while it waits there', () => {
  const { inbox } = inboxAt();
  const holds = (lane = STEERWRIGHT_RECIPIENT, ref = 't1') => inbox.holdsUndelivered(lane, ref);
  assert.equal(holds(), false);
  const id = inbox.enqueue(STEERWRIGHT_RECIPIENT, 'news', 't1');
  assert.deepEqual([holds(), holds(STEERWRIGHT_RECIPIENT, 't2'), holds('t1')], [true, false, false]);
  inbox.markDelivered([id]);
  assert.equal(holds(), false);
  // The row now backs off and isn't due, yet it counts as undelivered: the question is whether it
  // still waits, not whether a turn could take it now.
  inbox.releaseAfterProviderFailure([id]);
  assert.equal(holds(), true);
  inbox.ack([id]);
  assert.equal(holds(), false);
});

test('listeners hear a transaction once when it is kept, and never of one that was undone', async () => {
  const { inbox } = inboxAt();
  const heard: string[] = [];
  const stop = inbox.onChange(() => heard.push('change'));
  inbox.onEnqueue((row) => heard.push(`row ${row.text}`));
  inbox.transaction(() => {
    inbox.markDelivered([inbox.enqueue('lane', 'a')]);
    assert.deepEqual(heard, []);
  });
  // Row listeners run right at the commit, change listeners in a microtask after it. The insert
  // and the delivery mark are two writes but give one 'change'.
  assert.deepEqual(heard, ['row a'], 'the change is told later');
  await nextTurn();
  assert.throws(() =>
    inbox.transaction(() => {
      inbox.enqueue('lane', 'undone');
      throw new Error('no');
    }),
  );
  const held = ids(inbox.inFlight('lane'));
  inbox.releaseAfterProviderFailure(held);
  inbox.ack(held);
  // Deletes nothing, since the row is already gone, and a write that touches no row is no change.
  // The release and the first `ack` account for the two new entries.
  inbox.ack(held);
  await nextTurn();
  assert.deepEqual(heard, ['row a', 'change', 'change', 'change']);
  stop();
  inbox.enqueue('lane', 'b');
  await nextTurn();
  assert.deepEqual(heard.slice(4), ['row b']);
});

test('a clock that is set back holds up no attempt, and makes no news a repeat', () => {
  const { clock, inbox } = inboxAt(10 * HOUR_MS);
  const wake = 'The tide turns';
  const first = inbox.enqueueWake('t1', wake, 'agent', 't1') ?? assert.fail();
  inbox.markDelivered([first]);
  clock.now -= HOUR_MS;
  // The delivery now lies an hour ahead of the clock. The grace counts from the earlier of the two
  // moments, so the row is due one grace from now instead of an hour later.
  inbox.resetInFlight();
  clock.now += INBOX_GRACE_MS;
  assert.deepEqual(ids(inbox.pending('t1')), [first]);
  inbox.ack([first]);
  assert.equal(inbox.enqueueWake('t1', wake, 'agent', 't1'), null);
  // The acknowledgement now lies in the future. It must not count as recent, or the same words
  // would be held back until the clock had caught up.
  clock.now -= HOUR_MS;
  assert.notEqual(inbox.enqueueWake('t1', wake, 'agent', 't1'), null);
});
