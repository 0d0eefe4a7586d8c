/*
 * Drives the list of standing work and the heartbeat that tells it, over one in-memory database
 * and a clock that the tests move by hand. Tasks are brought into a waiting state through the task
 * service, then the tests compare two things: the rows worked out from the records, and what was
 * served after the scheduler's passes. The link between them is the name in `once`: while the
 * inbox has no wake under that name, the row counts as new.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MINUTE_MS, RulesWorld } from '../../../test/standins/automations.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { heartbeat } from './heartbeat.ts';
import { standingWork } from './standingWork.ts';

const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** Tasks and rules over one record and one clock, with a runbook that asks for the heartbeat. */
class StandingWorld extends RulesWorld {
  readonly tasks: TestTasks;
  /**
   * Read anew through the closure in the host, so clearing this set in a test takes the
   * heartbeat's rule away while the world runs.
   */
  readonly wakes = new Set(['heartbeat']);
  readonly host;

  constructor() {
    const db = openInMemoryDatabase();
    super(undefined, db);
    // The tasks share the world's database and read its clock through a function, so a change of
    // `now` reaches them as well.
    this.tasks = new TestTasks({ db, now: () => this.now });
    // One host serves both the heartbeat and `list`, so what is told and what is listed come from
    // the same records. No task is put off here, so none is left out for that.
    this.host = {
      tasks: this.tasks.service,
      inbox: this.inbox,
      putOffs: { list: () => [] },
      runbooks: { wakes: () => this.wakes },
    };
    this.scheduler.beats(heartbeat(this.host));
  }

  list() {
    return standingWork(this.host, this.now);
  }

  /** A part of the work "main" that waits for a word. */
  park(id: string, ...behind: readonly string[]): void {
    const { service } = this.tasks;
    // Filed with the first part only; later parts share the same parent.
    if (!service.get('main')) this.tasks.file('main');
    this.tasks.file(id, { parentId: 'main', startPolicy: 'on-request' });
    // Without such a link the part has no blockers, and its row is "set-aside" instead of
    // "parked".
    for (const other of behind) service.graph.link(other, id, 'blocks', 'steerwright');
  }

  /** Its crewmate has reported, and sits idle. */
  work(id: string, workWait?: { observation: string; cheapestWay: string }): void {
    const { service } = this.tasks;
    this.tasks.file(id, { startPolicy: 'when-ready' });
    // A whole turn is played, from the claim to idle, because the idle rule looks at work that has
    // started and at how long it has been idle.
    service.starts.claimForDispatch(id);
    const place = { repoDir: '/r', worktreeDir: '/w', branch: id, accountId: null };
    service.starts.dispatch(id, { ...place, assignee: 'crewmate 1' });
    service.turns.setActivity(id, 'running');
    service.turns.recordReport(id, 'It stands.', workWait && { workWait });
    service.turns.markIdle(id);
  }
}

test('a parked part is told once, and once more when all that it was parked behind has closed', () => {
  const world = new StandingWorld();
  world.tasks.file('first');
  world.park('part', 'first');
  world.pass(2);
  // The row is new at once, while the heartbeat has not told it yet.
  assert.deepEqual([world.served(), world.list().rows[0]?.new], [[], true]);
  world.pass(60);
  const [told = '', ...others] = world.served();
  assert.match(
    told,
    /^\[zw-op\] scheduled by automation heartbeat: .*\n- \S+ "Task part": it was parked behind/s,
  );
  assert.deepEqual([others, world.list().rows[0]?.new], [[], false]);
  world.read();
  world.pass(60);
  assert.deepEqual(world.served(), []);

  // The last piece of `once` turns from "parked" to "prerequisites-closed". The inbox knows no
  // wake under that name, so the row is new a second time.
  world.tasks.close('first', 'merged');
  const [row] = world.list().rows;
  assert.deepEqual([row?.new, row?.prerequisitesClosed], [true, true]);
  assert.match(row?.once ?? '', /^standing:\d+:0:prerequisites-closed$/);
  world.pass(1);
  assert.match(world.served().join(), /"Task part": all that it was parked behind has closed/);
  world.read();
  world.pass(600);
  // Two entries for two tellings: the many passes with nothing new left none in the history.
  assert.deepEqual([world.served(), world.scheduler.history('heartbeat').length], [[], 2]);
});

test('the heartbeat is there while a runbook asks for it: it can be paused, but not deleted', () => {
  const world = new StandingWorld();
  const { scheduler } = world;
  world.pass(1);
  assert.deepEqual(
    scheduler.rules().map(({ id, state }) => [id, state]),
    [['heartbeat', 'enabled']],
  );
  assert.throws(() => scheduler.cancel('heartbeat'), /Pause it here, or turn the runbook off/);
  scheduler.pause('heartbeat');
  world.park('part');
  // The part is parked during the pause, so nothing is served until the rule is resumed.
  world.pass(600);
  assert.deepEqual(world.served(), []);
  scheduler.resume('heartbeat');
  world.pass(1);
  assert.equal(world.served().length, 1);
  world.wakes.clear();
  world.pass(1);
  // The rule goes with the runbook's wish, but what it has served before stays.
  assert.deepEqual([scheduler.rules(), world.served().length], [[], 1], 'what was told is read');
});

test('what will move by itself does not stand', () => {
  const world = new StandingWorld();
  const { tasks } = world;
  const { service } = tasks;
  const stuck = { observation: 'No key.', cheapestWay: 'Ask for one.' };
  const kinds = () => world.list().rows.map(({ taskId, kind }) => [taskId, kind]);
  world.work('held');
  // 25 hours are left, which is over the 24 that make a hold long. Two hours later 23 are left,
  // and the row goes.
  service.turns.hold('held', world.now + DAY_MS + HOUR_MS, 'the release');
  assert.deepEqual(kinds(), [['held', 'long-hold']]);
  world.now += 2 * HOUR_MS;
  assert.deepEqual(kinds(), [], 'it ends in less than a day');

  world.work('waits', stuck);
  // An hour is well past the ten idle minutes, so the row is missing only because `recoveryRung`
  // is still 0.
  world.now += HOUR_MS;
  assert.deepEqual(kinds(), [], 'the idle ladder has yet to reach it');
  service.turns.climbed('waits', 1, 0);
  assert.deepEqual(kinds(), [['waits', 'open-ended-wait']]);
  world.work('running');
  service.graph.link('running', 'waits', 'blocks', 'steerwright');
  tasks.file('planned');
  // One active blocker is enough to keep the row out, even beside another that has not started.
  service.graph.link('planned', 'waits', 'blocks', 'steerwright');
  assert.deepEqual(kinds(), [], 'the close of what runs wakes it');
  // Only "planned" still blocks now, and it was never started, so the list stays empty because of
  // the failed turn.
  service.graph.unlink('running', 'waits', 'blocks', 'steerwright');
  service.turns.recordTurnFailure('waits', 'The provider failed.');
  assert.deepEqual(kinds(), []);
});

test('twelve are listed, what is new before the oldest waits; reading many prepares no further statement', () => {
  const world = new StandingWorld();
  world.park('part-0');
  // Bound, since the original is called below without its object.
  const prepare = world.db.prepare.bind(world.db);
  let prepared = 0;
  world.db.prepare = (sql) => {
    prepared += 1;
    return prepare(sql);
  };
  world.list();
  const few = prepared;
  // Each part is parked a minute after the one before, which gives the sort by `since` a clear
  // order.
  for (let part = 1; part < 12; part += 1) {
    world.now += MINUTE_MS;
    world.park(`part-${part}`);
  }
  world.pass(90);
  world.read();
  world.park('new');
  const { rows, more } = world.list();
  // Thirteen stand in all. The new one comes first, "part-0" to "part-10" fill the other eleven
  // places, and "part-11" is the one counted in `more`.
  const oldest = Array.from({ length: 11 }, (_, part) => `part-${part}`);
  assert.deepEqual([rows.map(({ taskId }) => taskId), more], [['new', ...oldest], 1]);
  prepared = 0;
  world.list();
  // `few` shows that the counter does count; without it, the 0 would prove nothing.
  assert.deepEqual([few > 0, prepared], [true, 0]);
});
