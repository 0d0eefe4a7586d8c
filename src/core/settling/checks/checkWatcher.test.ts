/*
 * Drives a CheckWatcher minute by minute against test tasks, an inbox store and a clock that
 * starts at 0. Each test files started tasks, sets what a read, a merge check or a run look
 * answers, and moves the clock. It then compares three traces: which task was read at which
 * minute, what landed in the task's inbox lane, and what its delivery record holds. The wakes are
 * rendered to their final words, so a change of wording in the wakes breaks these tests too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import { LoopTurns } from '../../common/loopTurns.ts';
import { ForgeAllowanceSpent } from '../../forge/failures.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { armWatch, type WatchedReading } from './checkWatch.ts';
import { CheckWatcher } from './checkWatcher.ts';

const MINUTE_MS = 60_000;
const HEAD = 'cafe000'.padEnd(40, '0');
const CHANGE = 'PR #7';

/** Started tasks whose checks the test answers for, and a clock that it moves minute by minute. */
function watched() {
  const tasks = new TestTasks();
  tasks.now = 0;
  const inbox = new InboxStore(tasks.db, () => tasks.now);
  const reads: string[] = [];
  const told: string[] = [];
  // The watcher reaches these through the object at each call, so a test can swap an answer
  // between passes. It must assign to the object itself: a destructured copy changes nothing.
  const world = {
    answer: async (_taskId: string): Promise<WatchedReading> => pending(),
    merged: async (_taskId: string): Promise<boolean> => false,
    run: async (_taskId: string): Promise<void> => {},
  };
  const watcher = new CheckWatcher(
    {
      tasks: tasks.service,
      inbox,
      approvals: { coveredRefusal: () => undefined, promoteQueued() {} },
      merges: { reconcileMerged: (taskId) => world.merged(taskId) },
      crew: {
        steer: {
          // Writes to the same inbox that the watcher asks whether a wake was already given, so
          // its once-only rule is really exercised. Plain strings are the notes about checks that
          // ended; any other wake must carry a name in once.
          keep: (taskId, wake) => {
            if (typeof wake === 'string') {
              inbox.enqueue(taskId, wake, taskId);
              return async () => 'mid-turn';
            }
            assert(wake.once !== undefined);
            inbox.enqueueSteerOnce(taskId, { ...wake, once: wake.once });
            told.push(wake.once);
            return async () => 'mid-turn';
          },
        },
      },
    },
    {
      runs: { look: (taskId) => world.run(taskId) },
      turns: new LoopTurns(),
      // An entry such as 'a 12' means that task a was read at minute 12.
      readWatched: (taskId) => {
        reads.push(`${taskId} ${tasks.now / MINUTE_MS}`);
        return world.answer(taskId);
      },
    },
  );
  return Object.assign(world, {
    ...{ tasks, reads, told },
    // Claiming the task for dispatch makes it a started one. The facts are spread last, so they
    // can replace the head; given facts also replace the default watch.
    start(id: string, facts: TaskDelivery = { ciWatch: armWatch(undefined, HEAD, tasks.now) }) {
      tasks.file(id);
      tasks.service.starts.claimForDispatch(id);
      tasks.service.delivery.recordCheckFacts(id, { headSha: HEAD, ...facts });
    },
    async at(now: number) {
      tasks.now = now;
      await watcher.pass(now);
    },
    // Goes on from where the clock stands and includes the last minute: after minutes(30),
    // minutes(130) starts with 31.
    async minutes(until: number) {
      while (tasks.now < until * MINUTE_MS) {
        tasks.now += MINUTE_MS;
        await watcher.pass(tasks.now);
      }
    },
    lane: (id: string) => inbox.allFor(id).map(renderWake),
    delivery: (id: string) => tasks.task(id).delivery ?? {},
  });
}

function pending(): WatchedReading {
  const checks = [{ name: 'linux-checks', state: 'pending' as const }];
  return { kind: 'pending', observationId: 'o', head: HEAD, change: CHANGE, pending: checks };
}

test('running checks are read ever more rarely, and given up once with a word at the bound', async () => {
  const { minutes, start, reads, lane, delivery, told } = watched();
  start('a');
  await minutes(30);
  // At minute 9 the watch is younger than ten minutes, so the next read is a minute away. At
  // minute 10 it no longer is, so the spacing doubles and 12 follows. That makes 20 reads by
  // minute 30.
  const at = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30];
  assert.deepEqual([reads, delivery('a').ciWatch?.tries], [at.map((minute) => `a ${minute}`), 20]);
  assert.deepEqual(lane('a'), []);
  // Minute 120 is the first read at which the age is no longer below the bound, so the watch ends
  // there and not at 130.
  await minutes(130);
  assert.deepEqual(lane('a'), [
    'The checks on PR #7 at cafe000 are still running after 2h: linux-checks (pending). The app stopped watching them: ' +
      'read them with check_change, and report a blocker if they never finish.',
  ]);
  assert.deepEqual([told, delivery('a').ciWatch], [[`check-watch:${HEAD}:0:end`], undefined]);
  // With the watch cleared and no ci state recorded, nothing makes the task due again.
  const count = reads.length;
  await minutes(150);
  assert.equal(reads.length, count);
});

test('a crewmate at work hears which checks have ended while others run, and an idle one is left alone', async () => {
  const world = watched();
  const { tasks, start, minutes, lane } = world;
  const checks = (state: 'pending' | 'success') => ({
    headSha: HEAD,
    items: [
      { name: 'lint', state },
      { name: 'test', state: 'pending' as const },
    ],
  });
  for (const id of ['working', 'idle']) {
    start(id, { ciWatch: armWatch(undefined, HEAD, tasks.now), checks: checks('pending') });
  }
  // Only activity sets the two tasks apart: the note goes to a running crewmate alone.
  tasks.service.turns.setActivity('working', 'running');
  world.answer = async (taskId) => {
    // The checks are recorded during the read because the watcher compares those from before it
    // with those after it. From minute 2 on, lint was a success before the read as well, so the
    // note isn't repeated.
    tasks.service.delivery.recordCheckFacts(taskId, { checks: checks('success') });
    return pending();
  };
  await minutes(3);
  assert.deepEqual(lane('working'), [
    'New check observations for the pushed branch at cafe000: lint (success).',
  ]);
  assert.deepEqual(lane('idle'), []);
});

test('a watch ends in one wake, whatever ends it', async () => {
  const world = watched();
  const { minutes, start, lane, delivery, reads } = world;
  // Only a transient failure leaves the watch standing. Each of the others clears it at the first
  // read, hence a single read and a single wake over two minutes.
  const answers: Record<string, WatchedReading> = {
    hiccup: { kind: 'failed', transient: true, problem: 'GitHub is away' },
    refused: { kind: 'failed', transient: false, problem: 'GitHub answered 404 to GET /repos/o/r' },
    gone: { kind: 'gone' },
    done: {
      kind: 'finished',
      observationId: 'o',
      head: HEAD,
      change: CHANGE,
      checks: [
        { name: 'lint', state: 'success' },
        { name: 'test', state: 'failure' },
      ],
      passed: false,
    },
  };
  for (const id of Object.keys(answers)) start(id);
  world.answer = async (taskId) => answers[taskId] ?? pending();
  await minutes(2);
  assert.deepEqual([delivery('hiccup').ciWatch?.tries, lane('hiccup')], [2, []]);
  assert.match(
    lane('refused').join(),
    /^The app could not read .*: GitHub answered 404 to GET \/repos\/o\/r\. Read them/,
  );
  assert.match(lane('gone').join(), /^Your pull request is no longer open where the project lives/);
  assert.match(lane('done').join(), /^The checks on PR #7 finished at cafe000: test \(failure\)\./);
  const ended = ['refused', 'gone', 'done'];
  assert.deepEqual(
    ended.map((id) => [lane(id).length, reads.filter((read) => read.startsWith(id)).length]),
    ended.map(() => [1, 1]),
  );
});

test('a host that is away at the bound ends no watch', async () => {
  const world = watched();
  const { minutes, start, lane } = world;
  start('a');
  const away: WatchedReading = { kind: 'failed', transient: true, problem: 'GitHub is away' };
  world.answer = async () => away;
  // The bound passes at minute 120 while the host is away. The next read, at 126, is the first to
  // say pending, and that one gives up the watch.
  await minutes(124);
  assert.deepEqual(lane('a'), []);
  world.answer = async () => pending();
  await minutes(130);
  assert.match(lane('a').join('|'), /^The checks on PR #7 at cafe000 are still running after 2h[^|]*$/);
});

test('what moved on while a read was out is left as it is', async () => {
  const world = watched();
  const { tasks, minutes, start, lane, delivery } = world;
  for (const id of ['pushed', 'closed']) start(id);
  // Differs from the armed watch in head and start, so the answer that comes back belongs to a
  // watch that no longer stands.
  const newer = armWatch(undefined, 'beef'.padEnd(40, '0'), 5);
  world.answer = async (taskId) => {
    if (taskId === 'closed') tasks.close(taskId);
    else tasks.service.delivery.recordCheckFacts(taskId, { ciWatch: newer });
    return { kind: 'gone' };
  };
  await minutes(1);
  assert.deepEqual([lane('pushed'), lane('closed'), delivery('pushed').ciWatch], [[], [], newer]);
});

test('a reading without a watch is kept fresh, and tells only what its crewmate has not heard', async () => {
  const world = watched();
  const { tasks, minutes, start, reads, lane, delivery } = world;
  // The id equals the observationId of the answer below, so forwarded alone decides whether the
  // crewmate hears of it.
  const seen = { id: 'o', signature: 's', forwarded: true };
  const green = { ci: 'green', ciAt: 0, ciObservation: seen } as const;
  start('seen', green);
  start('news', { ...green, ciObservation: { ...seen, forwarded: false } });
  const problem = 'GitHub could not provide all check runs';
  world.answer = async () => ({ kind: 'failed', transient: false, problem, observationId: 'o' });
  await minutes(10);
  // Without a watch, a reading is due once it is five minutes old. The failure at minute 5 bars
  // the task until minute 10, when it is read again.
  assert.deepEqual(reads.toSorted(), ['news 10', 'news 5', 'seen 10', 'seen 5']);
  assert.deepEqual([lane('seen'), lane('news').length], [[], 1]);
  assert.match(lane('news').join(), /GitHub could not provide all check runs/);
  // Set together with the wake at minute 5, which is why the read at minute 10 adds no second one.
  assert.equal(delivery('news').ciObservation?.forwarded, true);
  tasks.close('seen');
  tasks.close('news');
  await minutes(20);
  assert.equal(reads.length, 4);
});

test('without a watch, checks that fail one after the other are told once, when all have ended', async () => {
  const world = watched();
  const { minutes, start, lane } = world;
  const observation = { id: 'o', signature: 's', forwarded: false };
  start('a', { ci: 'red', ciAt: 0, ciObservation: observation });
  // The failed test is known from the start, but a lint that still runs holds the wake back.
  const read = (state: 'pending' | 'success') => async (): Promise<WatchedReading> => ({
    ...{ kind: 'finished', observationId: 'o', head: HEAD, change: CHANGE, passed: false },
    checks: [
      { name: 'test', state: 'failure' },
      { name: 'lint', state },
    ],
  });
  world.answer = read('pending');
  await minutes(10);
  assert.deepEqual(lane('a'), []);
  // The read at minute 15 finds nothing running and wakes the crewmate. By minute 20 the
  // observation counts as forwarded.
  world.answer = read('success');
  await minutes(20);
  assert.equal(lane('a').length, 1);
});

test("one task's failure leaves the others' checks read, and a spent allowance waits for its reset", async (t) => {
  // Keeps the expected errors out of the output and lets the test count them.
  const logged = t.mock.method(console, 'error', () => {});
  const world = watched();
  const { minutes, start, reads } = world;
  for (const id of ['broken', 'spent', 'fine']) {
    start(id);
    // A pull request number makes the watcher ask for an outside merge before it reads, which is
    // where two of the tasks fail.
    world.tasks.service.delivery.recordChangeEvidence(id, { prNumber: 7 });
  }
  world.merged = async (taskId) => {
    if (taskId === 'broken') throw new TypeError('A fault of the app');
    if (taskId === 'spent') throw new ForgeAllowanceSpent(4 * MINUTE_MS, 'Spent');
    return false;
  };
  world.run = async (taskId) => {
    if (taskId === 'fine') throw new TypeError('A run that nobody understands');
  };
  await minutes(1);
  // 'broken' throws before its read, and 'spent' is barred until minute 4. 'fine' fails only in
  // its run look, which comes after the checks.
  assert.deepEqual(reads, ['fine 1']);
  // Those of 'broken' and 'fine'. A spent allowance is not logged as a failure.
  assert.equal(logged.mock.callCount(), 2);
  world.run = async () => {};
  world.merged = async () => false;
  await minutes(4);
  // 'spent' may be read exactly at its reset, while the fault at minute 1 bars 'broken' until
  // minute 6.
  assert.deepEqual(
    reads.filter((read) => !read.startsWith('fine')),
    ['spent 4'],
  );
});

test('running checks are read at every tick, though no two come exactly a minute apart', async () => {
  const home = watched();
  home.start('t1');
  // The read at 60,030 sets the next for 110,030: a minute less ten seconds of slack. The tick at
  // 120,010 therefore counts, though a full minute would have ended only at 120,030.
  for (const now of [60_030, 120_010, 180_025, 240_000]) await home.at(now);
  assert.equal(home.reads.length, 4);
});
