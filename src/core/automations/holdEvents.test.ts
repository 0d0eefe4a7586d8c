/*
 * Checks that an outside event can end a task's hold early and that the rule listening for it goes
 * away with the hold. The setup joins the hold rules, the scheduler and the task service over one
 * database and one clock, so a change in one is seen by the others. The tests go through a hold
 * that an event ends, holds that are refused, and tasks that move on while the watch is still
 * starting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MINUTE_MS, RulesWorld } from '../../../test/standins/automations.ts';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import { HoldRules } from '../crew/holds/holds.ts';
import { EventSources } from './eventSources.ts';
import { holdEvents } from './holdEvents.ts';

const onEvent = { integration: 'github', event: 'workflow_run_failed' };

/** The task "held", which its crewmate has, and another one that a hold can name. */
function holding() {
  const world = new RulesWorld();
  const { scheduler, source } = world;
  const tasks = new TestTasks({ db: world.db, now: () => world.now });
  const { service } = tasks;
  // Each task is claimed, dispatched and set idle in this order, so that a hold lands on work that
  // a crewmate has and that is not in a turn.
  for (const id of ['held', 'other']) {
    tasks.file(id, { startPolicy: 'when-ready' });
    service.starts.claimForDispatch(id);
    const place = { repoDir: '/r', worktreeDir: '/w', branch: id, accountId: null };
    service.starts.dispatch(id, { ...place, assignee: 'crewmate 1' });
    service.turns.markIdle(id);
  }
  // Lets the scheduler ask whether a task is still held, and lift the hold itself. Only a hold of
  // the kind "at-time" counts, which is the kind placed here.
  scheduler.holdsTasks({
    isHeld: (id) => tasks.task(id).hold?.kind === 'at-time',
    end: (id) => void service.placement.setHold(id, null),
  });
  const events = holdEvents(scheduler, new EventSources([source]));
  const rules = new HoldRules({
    tasks: service,
    events: () => events,
    now: () => world.now,
  });
  // The end is counted from the world's clock, not from the real one. Passing an empty object for
  // the second argument gives a hold that only time ends.
  const hold = (hours: number, on: object = { onEvent }) =>
    rules.hold('held', {
      ...{ until: new Date(world.now + hours * 60 * MINUTE_MS).toISOString(), reason: 'the release' },
      ...on,
    });
  const states = () => scheduler.rules().map(({ state }) => state);
  return { world, tasks, rules, hold, states };
}

test("an outside event ends a hold before its time, and the hold's rule goes without waking anybody", async () => {
  const { world, tasks, hold, states } = holding();
  const { scheduler, source } = world;
  const placed = await hold(6);
  assert.match(placed.text, /^Held .* ends it sooner/);
  assert.deepEqual([tasks.task('held').gate?.reason, states()], ['the release', ['enabled']]);
  source.happened.push('01 red');
  await scheduler.lookNow('github');
  // The rule is completed at once but still listed. It leaves the list when the clock moves on
  // below, and by then nothing may have been served or written to the feed.
  assert.deepEqual([tasks.task('held').gate, states()], [null, ['completed']]);
  world.pass(1);
  assert.deepEqual([states(), world.served(), world.feed], [[], [], []]);
});

test('a hold that can not be placed leaves neither gate nor rule', async () => {
  const { tasks, hold, states } = holding();
  // The first names an integration that is not connected, the second filters by a task that does
  // not exist. Both must fail without leaving half a hold behind.
  for (const [event, words] of [
    [{ integration: 'gmail', event: 'message_received' }, /^Nothing connected tells "message_received"/],
    [{ ...onEvent, filter: { task: 'NOPE-1' } }, /^No task is named "NOPE-1"/],
  ] as const) {
    const { ok, text } = await hold(6, { onEvent: event });
    assert.match(text, words);
    assert.deepEqual([ok, tasks.task('held').gate, states()], [false, null, []]);
  }
});

test('whatever the task does while the watch starts wins, and the rule of the hold is done', async () => {
  const moves = {
    'a newer hold': ({ hold }: ReturnType<typeof holding>) => hold(9, {}),
    'a lift': ({ rules }: ReturnType<typeof holding>) => rules.hold('held', null),
    'a turn': async ({ tasks }: ReturnType<typeof holding>) => {
      tasks.service.turns.setActivity('held', 'running');
    },
  };
  for (const [name, move] of Object.entries(moves)) {
    const held = holding();
    // Keeps the source waiting, so the first hold is still in flight when the move is made.
    // Resolving it before the move would lose the overlap that is tested.
    const { promise, resolve } = Promise.withResolvers<void>();
    held.world.source.pause = promise;
    const first = held.hold(6);
    await move(held);
    // Read after the move and before the first hold goes on. The same gate must stand afterwards,
    // which shows that the late hold overwrote nothing.
    const gate = held.tasks.task('held').gate;
    resolve();
    const { ok, text } = await first;
    assert.match(text, /moved on while the event's watch started/, name);
    assert.deepEqual([ok, held.tasks.task('held').gate], [false, gate], name);
    held.world.pass(1);
    // An empty list passes too, so a rule may be either completed or already removed.
    assert.ok(
      held.states().every((state) => state === 'completed'),
      name,
    );
  }
});
