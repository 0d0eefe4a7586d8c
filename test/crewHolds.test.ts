/*
 * Plays out two scenarios on a clock counted in minutes and checks what may keep a crewmate from
 * being prompted or a task from starting: a hold, a dependency, a card put off. `world.until`
 * moves the clock on to an absolute minute, counted from the first start, while `world.home.until`
 * waits for a condition and names no minute. The second test is one long day in a shared world, so
 * its minutes build on one another: moving a block changes the figures after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IdleHome } from './standins/idleHome.ts';

/**
 * Spans in the world's unit, the minute; the end of a hold is a date and needs milliseconds
 * instead.
 */
const HOUR = 60;
const HOUR_MS = HOUR * 60_000;

test('the captain sets a forgotten part going from its card, but not while it waits', async (t) => {
  const world = new IdleHome(t);
  await world.start();
  const { tasks, cards } = world.services;
  const file = (id: string, parentId?: string) =>
    tasks.create({
      ...{ id, title: `Task ${id}`, prompt: '', repoId: null, startPolicy: 'on-request' },
      ...(parentId && { parentId }),
    });
  file('main');
  await world.crewmate('one');
  tasks.updateFields('one', { parent: 'main' }, 'captain');
  file('two', 'main');
  file('later');
  // The first id blocks the second, so `two` can't start while this link to `later` stands.
  tasks.graph.link('later', 'two', 'blocks', 'captain');
  await world.until(11);
  const press = () => world.home.core.dispatch('amx:cards:act', ['card-next-move-two', 'start', 'chrome']);
  assert.match((await press()).refusal ?? '', /Cannot start .* it waits on/);
  // A refused press must leave the card up, because the same press is tried again below.
  assert.ok(cards.has('card-next-move-two'));
  tasks.graph.unlink('later', 'two', 'blocks', 'captain');
  assert.deepEqual(await press(), {});
  // No model stands at any level here, which the start finds out.
  await world.home.until(() => tasks.get('two')?.hold?.kind === 'no-model');
});

test('a day of holds, waits and put-offs, with a restart: each ends once and in its time', async (t) => {
  const world = new IdleHome(t);
  await world.start();
  const task = (id: string) => world.services.tasks.get(id) ?? assert.fail();
  const held = await world.crewmate('held');
  await held.answer('Built it.');
  const ends = new Date(Date.now() + 6 * HOUR_MS).toISOString();
  const { ok } = await world.services.supervisor.members.holdRules.hold('held', {
    until: ends,
    reason: 'the release',
  });
  assert.ok(ok);
  await world.until(30);
  // Still the brief alone, though minute 30 is far past the ten after which an idle crewmate is
  // nudged.
  assert.deepEqual([held.prompts.length, task('held').gate?.reason], [1, 'the release'], 'no nudge');
  void world.services.supervisor.members.steer.steerCrewmate('held', 'Add a test.', 'steerwright');
  await world.home.until(() => world.home.activity('held') === 'running');
  assert.equal(task('held').gate, null, 'a turn ends the hold');
  await held.answer('Added.');
  // That turn ended at minute 30, so 30 + 10 = 40 is the first minute for a nudge.
  await world.until(39);
  assert.equal(held.prompts.length, 2);
  await world.until(40);
  assert.equal(held.prompts.length, 3, 'nudged ten minutes after that turn');
  await held.answer('');

  const first = await world.crewmate('first');
  const waits = await world.crewmate('waits');
  world.services.tasks.graph.link('first', 'waits', 'blocks', 'steerwright');
  await waits.answer('I wait for the other.');
  await world.until(2 * HOUR);
  assert.equal(waits.prompts.length, 1, 'it waits on work underway');
  assert.equal(world.services.supervisor.members.postures.workPosture(task('waits')).reason, 'dependency');
  await first.answer('Done.');
  world.services.tasks.close('first', { status: 'done', reason: 'merged', actor: 'captain' });
  await world.home.until(() => waits.prompts.length === 2);
  assert.match(waits.prompts[1] ?? '', /"Task first", which your task waited for, is done/);
  await waits.answer('Took it in.');
  const told = () => waits.prompts.filter((prompt) => prompt.includes('"Task first"')).length;

  const asks = await world.crewmate('asks');
  const { cards } = world.services;
  const cardId = 'card-asks-release';
  // An end of kind `word` has no time in it, so passing hours don't bring the card back;
  // `raiseForTask` does, below.
  const later = { id: 'later', label: 'Not until I say', until: { kind: 'word' } } as const;
  cards.put({
    ...{ id: cardId, taskId: 'asks', author: 'crewmate', priority: 30, title: 'Release it?', meta: '' },
    ...{ body: '', actions: [{ id: 'go', label: 'Release', default: true }, later] },
  });
  await asks.answer('Asked.');
  assert.deepEqual(task('asks').gate, { kind: 'captain', ref: cardId });
  await world.home.core.dispatch('amx:cards:act', [cardId, 'later', 'chrome']);
  assert.equal(task('asks').gate, null);

  await world.home.stop();
  await world.start();
  await world.until(5 * HOUR);
  world.sleep(19 * HOUR);
  await world.until(24 * HOUR + 30);
  assert.deepEqual([asks.prompts.length, world.sessionOf('asks'), world.heard('asks')], [1, undefined, []]);
  // `told` reads the session from before the restart, and the next check reads the one after it,
  // if there is any.
  assert.equal(told(), 1);
  assert.doesNotMatch(
    world.sessionOf('waits')?.prompts.join() ?? '',
    /"Task first"/,
    'told once, over the restart',
  );
  assert.equal(world.services.putOffs.raiseForTask('asks'), 1);
  assert.deepEqual(task('asks').gate, { kind: 'captain', ref: cardId });
});
