/*
 * Checks how an update holds the crew back until running calls have ended, and how the crew goes
 * on after a restart. A crewmate is kept in a shell call that ends only when the test writes a
 * file into its working copy, so each test decides what happens during the call. While an update
 * is being saved, new words are recorded but not delivered. The home is then stopped and started
 * again on the same user data, and the model server, which stays up, shows what the crewmate was
 * told.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

/** A call that ends when the test lets it, and counts how often it ran. */
const WORK = 'echo ran >> runs; until [ -e go ]; do sleep 0.1; done';

/** A home whose crewmate is in the middle of that call. */
async function calling(t: TestContext) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const project = repository(join(repositoriesFolder(), 'project'), { a: 'a' });
  // Asks for the shell call unless the last text has 'ran' in it, in which case it ends the turn.
  server.otherwise = ({ turns }) =>
    turns.at(-1)?.text.includes('ran') ? 'Aye.' : { calls: [{ name: 'bash', args: { command: WORK } }] };
  await home.commission('t1', 'Do t1.', project);
  // Returns only once the call has started, so that an update begun by a test has something to
  // wait for.
  await home.until(() => home.events.some((event) => event.type === 'tool_start' && event.taskId === 't1'));
  return { server, userData, home };
}

test('an app that ends before the crew has stopped tells nobody that their call was over', async (t) => {
  const { userData, home } = await calling(t);
  const { updates } = home.core.services.supervisor.members;
  // Not awaited: the home stops while the save is still waiting for the call.
  void updates.save(new AbortController().signal, () => {});
  await home.stop();
  const next = await CrewHome.start(userData);
  t.after(() => next.stop());
  const { inbox } = next.core.services;
  // Only the brief waits, marked as cut once. A further entry would tell the crewmate of an end
  // that its call never reached.
  assert.deepEqual(
    inbox.allFor('t1').map(({ ref, cuts }) => [ref, cuts]),
    [['brief', 1]],
  );
});

test('an update waits for the running calls, can be put off, and has each crewmate go on where it stopped', async (t) => {
  const begun = await calling(t);
  const { server, userData } = begun;
  let { home } = begun;
  const { tasks, supervisor, inbox } = home.core.services;
  const { steer, updates } = supervisor.members;
  const told: (readonly string[])[] = [];
  const later = new AbortController();
  // The callback gets the titles of the tasks that the update still waits for.
  const putOff = updates.save(later.signal, (waiting) => told.push(waiting));
  assert.equal(await steer.steerCrewmate('t1', 'First word.', 'captain'), 'recorded-held');
  later.abort();
  assert.equal(await putOff, 'withdrawn');
  // The turn that goes on takes in what came meanwhile.
  while (inbox.allFor('t1').length > 0) await setTimeout(5);

  // Nobody may stand still for an update that doesn't come.
  const fullDisk = t.mock.method(inbox, 'enqueue', () => {
    throw new Error('The disk is full.');
  });
  await assert.rejects(
    updates.save(new AbortController().signal, () => {}),
    /disk is full/,
  );
  fullDisk.mock.restore();
  // The failed save has to lift its hold, or the lane would stay closed without an update to come.
  assert.equal(updates.laneHold(), undefined);

  const saved = updates.save(new AbortController().signal, (waiting) => told.push(waiting));
  // One entry comes from the save that was put off and one from this; the failed save between them
  // had a callback that records nothing.
  assert.deepEqual(told, [[tasks.get('t1')?.title], [tasks.get('t1')?.title]]);
  for (const words of ['Second word.', 'Third word.']) {
    assert.equal(await steer.steerCrewmate('t1', words, 'captain'), 'recorded-held');
  }
  const copy = tasks.get('t1')?.worktreeDir ?? '';
  // Counted before the call may end, so that a request sent too early shows up below.
  const sent = server.requests.length;
  // The loop in the call looks for this file in its working copy and ends when it is there.
  writeFileSync(join(copy, 'go'), '');
  assert.equal(await saved, 'saved');
  await supervisor.members.watch.sweepInbox();
  // Even a sweep of the inbox sends nothing once the update is saved: the held words wait for the
  // restart.
  assert.equal(server.requests.length, sent);
  await home.stop();

  // Changed before the new home starts, since that one takes up the turn by itself.
  server.otherwise = () => 'Aye.';
  home = await CrewHome.start(userData);
  t.after(() => home.stop());
  await home.until(() => server.requests.length > sent);
  const turns = server.requests.at(-1)?.turns.map(({ text }) => text) ?? [];
  assert.match(turns.at(-1) ?? '', /stopped after its last call[\s\S]*Second word\.[\s\S]*Third word\./);
  // Two pieces mean that the text occurs exactly once: words taken in before the update must not
  // be told again after it.
  assert.equal(turns.join('\n').split('First word.').length, 2);
  await home.until(() => home.activity('t1') === 'idle');
  assert.deepEqual(home.core.services.supervisor.members.updates.resuming(), []);
  // A single line shows that the call was not run again after the restart.
  assert.equal(readFileSync(join(copy, 'runs'), 'utf8'), 'ran\n');
});
