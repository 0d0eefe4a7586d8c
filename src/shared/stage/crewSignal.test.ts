/*
 * Checks how the task board's rows and events become a crew on the stage, and how that stage
 * groups its crew by computer and project. The earlier tests pass tasks through `seedCrew`,
 * `reconcileCrew` and `applyCrewEvent` into a real `ComputerOrbits`, then read back its frames and
 * cues; the later ones call the stage directly. Each test makes its own stage and hands it the
 * time in milliseconds, so nothing waits for a real clock, and calls must follow the order of the
 * story told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ZwEvent } from '../records/event.ts';
import { applyCrewEvent, programProgress, reconcileCrew, seedCrew } from './crewSignal.ts';
import type { CrewTask } from './crewTask.ts';
import { ComputerOrbits, HOME_COMPUTER } from './orbit/computerOrbits.ts';
import { CrewOrbit } from './orbit/crewOrbit.ts';
import { DEFAULT_ORBIT } from './orbit/ring.ts';
import type { OrbitFrame } from './orbitFrame.ts';
import { parkMiller } from './parkMiller.ts';

const { packetMs, homeMs, awayMs } = DEFAULT_ORBIT;

/**
 * A crewmate at work by default, so that each test names only what differs; `more` is spread last
 * and wins.
 */
const task = (id: string, more: Partial<CrewTask> = {}): CrewTask => ({
  id,
  key: id.toUpperCase(),
  kind: 'work',
  status: 'active',
  activity: 'running',
  parentId: null,
  blockedBy: [],
  createdAt: 0,
  ...more,
});
/**
 * Carries only the fields given, because `applyChange` takes a missing field as unchanged, while
 * an `activity` of null calls the crewmate back.
 */
const changed = (taskId: string, fields: object): ZwEvent => ({ type: 'task_changed', taskId, ...fields });
const started = (taskId: string): ZwEvent => ({
  type: 'task_started',
  taskId,
  title: 'T',
  machineId: 'm',
  crewmate: 'c',
});
const drawn = ({ crew }: OrbitFrame) => crew.map(({ id, phase, status }) => `${id} ${phase} ${status}`);

test('a window that opens finds its crew out already, each as the board has it', () => {
  const model = new ComputerOrbits(0);
  // One row for each rule: `b` has no turn running, `c` and `d` fail `isCrewmate`, and posture
  // outranks activity, so `e` works though idle and `f` idles though running.
  const tasks = [
    task('a'),
    task('b', { activity: 'interrupted' }),
    task('c', { status: 'done' }),
    task('d', { kind: 'question' }),
    task('e', { activity: 'idle', workPosture: { state: 'active', reason: 'job' } }),
    task('f', { workPosture: { state: 'idle', reason: 'captain' } }),
  ];
  seedCrew(model, tasks, 0);
  const frame = model.update(0);
  assert.deepEqual(drawn(frame), [
    'a orbiting working',
    'b orbiting idle',
    'e orbiting working',
    'f orbiting idle',
  ]);
  assert.deepEqual(model.takeCues(), []);
  const standing = ({ crew }: OrbitFrame) => crew.map(({ x, y, work }) => [x, y, work]);
  // Both frames are taken at time 0, so a difference would mean that the seeded crew is still on
  // its way to its places.
  assert.deepEqual(standing(frame), standing(model.update(0, true)), 'all stand where they belong');

  // The empty board sends all four away. Halfway out only `a` is listed again, so it alone must be
  // back in orbit when the time for leaving is over.
  reconcileCrew(model, { tasks: [] }, 1000);
  seedCrew(model, [task('a')], 1000 + awayMs / 2);
  assert.deepEqual(drawn(model.update(1000 + awayMs)), ['a orbiting working']);
});

test('a crewmate is sent out once, however often its start is told, and turns into its solid when it is known', () => {
  const model = new ComputerOrbits(0);
  // Both events reach `spawn` for the same id, and the second must not add another crewmate.
  for (const event of [started('a'), changed('a', { status: 'active', activity: 'starting' })]) {
    applyCrewEvent(model, event, 100);
  }
  assert.deepEqual(model.present, ['a']);
  assert.equal(model.update(2000).crew[0]?.tier, undefined);
  applyCrewEvent(model, changed('a', { activity: 'idle', tier: 'high' }), 2000);
  const [crewmate] = model.update(2016).crew;
  assert.deepEqual([crewmate?.tier, crewmate?.status], ['high', 'idle']);
});

test('a crewmate hears the last word before it comes home, and stays if it is needed again', () => {
  const model = new ComputerOrbits(0);
  seedCrew(model, [task('a'), task('b')], 0);
  for (const id of ['a', 'b']) {
    // The steer sets off at 100 and the end comes at 110, while the word is still under way;
    // `leaveOnceReached` has to hold the departure until it arrives.
    applyCrewEvent(model, { type: 'task_event', taskId: id, kind: 'steer', reached: true }, 100);
    applyCrewEvent(model, changed(id, { status: 'done', activity: null }), 110);
  }
  const frame = model.update(120);
  assert.deepEqual(drawn(frame), ['a orbiting working', 'b orbiting working']);
  assert.deepEqual(
    model.takeCues().map(({ kind }) => kind),
    ['sendoff', 'sendoff'],
  );
  // `b` is taken up again before the word arrives, which must cancel its pending departure; `a`
  // starts home at 100 + `packetMs`.
  applyCrewEvent(model, changed('b', { status: 'active', activity: 'running' }), 160);
  assert.deepEqual(drawn(model.update(100 + packetMs)), ['a leaving working', 'b orbiting working']);
  assert.deepEqual(drawn(model.update(200 + packetMs + homeMs)), ['b orbiting working']);
});

test('a program counts its parts, and neither a dropped one nor a review', () => {
  const part = (id: string, more: Partial<CrewTask>) => task(id, { parentId: 'p', ...more });
  const tasks = [
    task('p', { program: true, programParts: { done: 1, total: 4 } }),
    part('a', { status: 'done' }),
    part('b', { createdAt: 2 }),
    part('c', { createdAt: 1 }),
    part('d', { status: 'open', activity: null }),
    part('e', { status: 'dropped' }),
    part('f', { reviewOf: 'a' }),
  ];
  // `finished` comes from the program's own row. Only `b` and `c` count as running, since `d` has
  // nobody out, `e` is dropped and `f` is a review; 4 - 1 - 2 leaves 1 waiting. `c` comes first
  // because it was created earlier.
  assert.deepEqual(programProgress(tasks, 'p'), { finished: 1, waiting: 1, running: ['c', 'b'] });
  const model = new ComputerOrbits(0);
  seedCrew(model, tasks, 0);
  const [program] = model.update(0).programs;
  assert.deepEqual(
    program?.nodes.map(({ id }) => id),
    ['c', 'b'],
  );
});

test('a program is live once it has begun, sends nobody out, and counts parts that the board has forgotten', () => {
  const model = new ComputerOrbits(0);
  const program = (more: Partial<CrewTask>) =>
    task('p', { program: true, programParts: { done: 3, total: 4 }, ...more });
  seedCrew(model, [program({ status: 'open', activity: null })], 0);
  assert.deepEqual(model.update(0).programs, []);
  const tasks = [program({}), task('a', { parentId: 'p' })];
  // `applyChange` returns early for a program, so `p` never becomes a crewmate; its mark comes
  // from `seedCrew` instead.
  applyCrewEvent(model, changed('p', { status: 'active', activity: 'running', program: true }), 10);
  seedCrew(model, tasks, 10);
  // Three of four parts done give 0.75, although the list holds just one part.
  assert.deepEqual([model.present, model.update(10, true).programs[0]?.gem], [['a'], 0.75]);
  assert.deepEqual(programProgress(tasks, 'p'), { finished: 3, waiting: 0, running: ['a'] });
});

test('grouped by project, a program stays in its group also between two parts', () => {
  const stage = new ComputerOrbits(0);
  const begun = task('p', { program: true, programParts: { done: 0, total: 2 } });
  stage.setGrouping({ focused: undefined, projectOf: () => 'One' });
  seedCrew(stage, [begun, task('a', { parentId: 'p' })], 0);
  const names = () => stage.clusters.map(({ name }) => name);
  assert.deepEqual([names(), stage.update(0).programs.length], [['', 'One'], 1]);
  applyCrewEvent(stage, changed('a', { status: 'done', activity: null }), 100);
  // With `a` gone home and no longer listed, the program alone has to keep the group standing.
  seedCrew(stage, [begun], 100);
  stage.update(9000);
  const [program] = stage.update(20_000).programs;
  const [, cluster] = stage.clusters;
  assert.deepEqual([stage.present, names()], [[], ['', 'One']]);
  assert.ok(program && cluster && Math.hypot(program.x - cluster.x, program.y - cluster.y) <= cluster.radius);
  stage.setGrouping(undefined);
  assert.equal(stage.update(20_016).programs.length, 1, 'without groups it stands at home');
});

const computer = (id: string) => ({ id, kind: 'work', name: `Computer ${id}`, isThisOne: false }) as const;

test('a stage of one computer is the plain formation, frame for frame', () => {
  const plain = new CrewOrbit(0, undefined, 'adaptive');
  const stage = new ComputerOrbits(0);
  stage.configure([{ id: 'here', kind: 'work', name: 'Here', isThisOne: true }]);
  const random = parkMiller(5);
  for (let now = 0; now < 20_000; now += 16) {
    const id = `c${Math.floor(random() * 30)}`;
    // Drawn once per step, outside the inner loop, so that both models get the same call; drawing
    // per model would make them diverge.
    const chance = random();
    for (const model of [plain, stage]) {
      // The bands are cumulative: 3% spawn, then 1% each for leaving, review and signal. A draw of
      // 0.035 is a departure, and from 0.06 upwards nothing is called.
      if (chance < 0.03) model.spawn(id, 'working', now);
      else if (chance < 0.04) model.leave(id, 'home', now);
      else if (chance < 0.05) model.setReview(id, 'c3');
      else if (chance < 0.06) model.signal(id, 'steer', now);
    }
    assert.deepEqual(stage.update(now), plain.update(now));
    assert.deepEqual(stage.takeCues(), plain.takeCues());
  }
  assert.deepEqual(stage.clusters, []);
});

test('the crews of other computers stand beside that of the home, on pages where there are many', () => {
  const stage = new ComputerOrbits(0);
  const computers = Array.from({ length: 12 }, (_, index) => computer(`m${index}`));
  stage.configure(computers);
  // Configured computers alone don't split the stage; crew placed on them does.
  assert.equal(stage.multiple, false);
  for (const { id } of computers) {
    stage.setPlacement(`on ${id}`, id);
    stage.spawn(`on ${id}`, 'working', 0, true);
  }
  assert.equal(stage.multiple, true);
  const seen = [0, 1, 2].flatMap((page) => {
    stage.setPage(page);
    assert.equal(stage.clusters[0]?.id, HOME_COMPUTER);
    assert.ok(stage.clusters.length <= 6);
    return stage.update(0).crew.map(({ id }) => id);
  });
  // Home takes one of at most six places on each page, so twelve computers fill 5, 5 and 2. Twelve
  // sightings of twelve ids mean that everybody is on exactly one page.
  assert.deepEqual([stage.pages, new Set(seen).size, seen.length], [3, 12, 12]);
  // The loop left the last page chosen, and it must stay within range once fewer computers remain.
  stage.configure(computers.slice(0, 2));
  assert.ok(stage.page < stage.pages);
});

test('a crewmate moves to its computer without a jump, and comes home to the steerwright', () => {
  const stage = new ComputerOrbits(0);
  stage.configure([computer('m')]);
  for (const id of ['a', 'b', 'c']) {
    stage.setPlacement(id, null);
    stage.spawn(id, 'working', 0, true);
  }
  stage.settleBootRoster(0);
  stage.spawn('far', 'working', 100);
  stage.update(400);
  stage.setPlacement('far', 'm');
  let before = stage.update(400);
  for (let now = 416; now < 8000; now += 16) {
    const frame = stage.update(now);
    // The traveller is left out; the rest may shift to make room, but by less than 4 units in a 16
    // ms step.
    for (const { id, x, y } of frame.crew.filter(({ id }) => id !== 'far')) {
      const was = before.crew.find((crewmate) => crewmate.id === id);
      assert.ok(was && Math.hypot(x - was.x, y - was.y) < 4);
    }
    before = frame;
  }
  const [, cluster] = stage.clusters;
  const far = before.crew.find(({ id }) => id === 'far');
  assert.ok(cluster && far && Math.hypot(far.x - cluster.x, far.y - cluster.y) < cluster.radius + 1);
  assert.deepEqual([far.computerId, before.clustered?.length], ['m', 1]);

  stage.leave('far', 'home', 8000);
  let last = far;
  for (let now = 8000; stage.has('far'); now += 16) {
    // The frame in which `far` is gone no longer holds it, so the last place seen is kept.
    last = stage.update(now).crew.find(({ id }) => id === 'far') ?? last;
  }
  // The steerwright stands at the origin, so ending within a quarter of the old distance shows
  // that it came home rather than vanishing at its computer.
  assert.ok(Math.hypot(last.x, last.y) < Math.hypot(far.x, far.y) / 4);
  assert.deepEqual(stage.takeCues().at(-1), { kind: 'receive' });
});

test('grouped by project, each crewmate joins its own once the board names it, and falls home from there', () => {
  const stage = new ComputerOrbits(0);
  const projects = new Map([['a', 'One']]);
  stage.setGrouping({ focused: undefined, projectOf: (id) => projects.get(id) });
  for (const id of ['a', 'b']) stage.spawn(id, 'working', 0, true);
  assert.deepEqual(
    stage.clusters.map(({ name }) => name),
    ['', 'One'],
  );
  assert.ok(stage.isHome('b'));
  projects.set('b', 'Two');
  // The map changes behind the stage's back; by the time this status is set, the new project must
  // have been taken up.
  stage.setStatus('b', 'idle');
  assert.deepEqual(
    stage.clusters.map(({ name }) => name),
    ['', 'One', 'Two'],
  );
  // With no project named any more, `b` must still leave from its old group, which lasts until it
  // is gone; `a` keeps its own too.
  projects.clear();
  stage.leave('b', 'home', 100);
  stage.update(1000);
  assert.deepEqual(stage.clusters.length, 3);
  stage.update(9000);
  assert.deepEqual(
    stage.clusters.map(({ name }) => name),
    ['', 'One'],
  );
  stage.setGrouping(undefined);
  assert.deepEqual([stage.clusters, stage.isHome('a')], [[], true]);
});
