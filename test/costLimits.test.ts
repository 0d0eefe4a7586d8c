/*
 * Checks that spending counts for a parent task together with its parts, and what a passed limit
 * holds up. The first test keeps three crewmates inside a running command, passes the limit,
 * restarts the app, allows more, passes it again and stops. The second changes the limit in the
 * settings and sees the card come and go, with no crewmate at work. Costs are recorded by hand, so
 * the sums are exact.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { costCardId } from '../src/core/crew/holds/costCard.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
const TASKS = ['t1', 't2', 't3'];
/**
 * Made from the parent's id, as the whole family is asked about on one card.
 */
const CARD = costCardId('t1');
/** A call that ends when the test lets it. */
const WORK = 'until [ -e go ]; do sleep 0.1; done; echo done > kept';

/** The last words that each crewmate's newest request carries. */
const lastTold = ({ requests }: ModelServer, id: string) =>
  requests.findLast(({ turns }) => turns.some(({ text }) => text.includes(`Do ${id}.`)))?.turns.at(-1)
    ?.text ?? '';

test('a task and its parts that pass their limit stop after their calls, and go on together or not at all', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  let home = await CrewHome.start(userData);
  t.after(() => home.stop());
  const project = repository(join(folder, 'project'), { a: 'a' });
  // Each request gets this call, so all three crewmates wait in their shells until a file named go
  // lies in their working copies.
  server.otherwise = () => ({ calls: [{ name: 'bash', args: { command: WORK } }] });
  for (const id of TASKS) await home.commission(id, `Do ${id}.`, project);
  const isCalling = (id: string) =>
    home.events.some((event) => event.type === 'tool_start' && event.taskId === id);
  await home.until(() => TASKS.every(isCalling));
  // Reads the services from home at each call, since home is replaced by the restart. The ones
  // taken out just below belong to the first home and serve only until then.
  const spend = (cost: number) => {
    const { usage, supervisor } = home.core.services;
    usage.record({ taskId: 't2', at: Date.now(), usage: { cost } });
    supervisor.members.costLimits.recorded('t2');
  };
  const { tasks, supervisor, cards } = home.core.services;
  for (const id of ['t2', 't3']) tasks.setParent(id, 't1', 'captain');
  // Exactly 50 against a limit of 50 does not pass it. The next 80 makes 130, which does.
  spend(50);
  assert.equal(cards.has(CARD), false);
  spend(80);
  const { costLimits, steer } = supervisor.members;
  // The money was recorded on t2, yet t3 is held too, and the hold names their parent t1.
  assert.deepEqual(costLimits.heldBy('t3'), { taskId: 't1', spentUsd: 130, limitUsd: 50 });
  assert.match(cards.shown(CARD)?.body ?? '', /\$130\.00/);
  assert.equal(await steer.steerCrewmate('t3', 'Mind the gap.', 'captain'), 'recorded-held');
  // Counted before the shells are let go. If a finished call were followed by another request, the
  // comparison after the restart would fail.
  const sent = server.requests.length;
  const copies = TASKS.map((id) => tasks.get(id)?.worktreeDir ?? '');
  for (const copy of copies) writeFileSync(join(copy, 'go'), '');
  await home.until(() => TASKS.every((id) => home.activity(id) === 'idle'));
  // The file kept is written last, so it shows that the calls ran to their end and were not cut
  // off.
  assert.deepEqual(
    copies.map((copy) => existsSync(join(copy, 'kept'))),
    [true, true, true],
  );

  await home.stop();
  home = await CrewHome.start(userData);
  await home.core.services.supervisor.members.watch.sweepInbox();
  assert.equal(server.requests.length, sent);
  // Changed before the crew goes on. With the old answer each request would bring another call,
  // and go already exists, so the turns would never end.
  server.otherwise = () => 'Aye.';
  await home.core.services.cardActions.act(CARD, 'allow-more');
  await home.until(() => TASKS.every((id) => lastTold(server, id).includes('passed its cost limit of $50')));
  assert.match(lastTold(server, 't3'), /Mind the gap\./);
  await home.until(() => TASKS.every((id) => home.activity(id) === 'idle'));
  const { cost } = (await home.core.dispatch('amx:tasks:detail', ['t3'])) ?? {};
  // The 130 is the family's sum, although t3 spent nothing itself, and allowing more has moved the
  // limit from 50 to 150. The unpriced value is compared with itself, so whatever it holds passes.
  assert.deepEqual(cost, { usd: 130, unpriced: cost?.unpriced, limit: { usd: 150 }, source: 'task' });

  // 130 and 30 make 160, which passes the new limit of 150 and brings the card back.
  spend(30);
  await home.core.services.supervisor.members.steer.steerCrewmate('t2', 'Go on.', 'steerwright');
  await home.core.services.cardActions.act(CARD, 'stop-here');
  await home.core.services.supervisor.members.watch.sweepInbox();
  // Stopping closes nothing: the tasks stay active with their working copies, but each now has a
  // time in backlogSince.
  for (const id of TASKS) {
    const { status, backlogSince, workspaceState } = home.core.services.tasks.get(id) ?? {};
    assert.deepEqual([status, backlogSince === null, workspaceState], ['active', false, 'present']);
  }
  assert.doesNotMatch(lastTold(server, 't2'), /Go on\./);
  // The captain's word sets t2 going again, and the steerwright's held message arrives with it.
  await home.core.services.supervisor.members.steer.steerCrewmate('t2', 'Take it up again.', 'captain');
  await home.until(() => lastTold(server, 't2').includes('Take it up again.'));
  assert.match(lastTold(server, 't2'), /Go on\./);
});

test('a limit that the captain lifts in Settings holds nothing from then on', async (t) => {
  const home = await CrewHome.start(testFolder(t));
  t.after(() => home.stop());
  const { dispatch, services } = home.core;
  const { repoRegistry, tasks, usage, cards, supervisor } = services;
  const path = repository(join(folder, 'shop'), { a: 'a' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  tasks.create({ id: 't1', title: 'Task', prompt: '', repoId: repo.id, status: 'active' });
  usage.record({ taskId: 't1', at: Date.now(), usage: { cost: 60 } });
  // Has the limit judged again before it looks for the card. The checks that read cards directly
  // leave that out, so there the change of setting must itself have removed the card.
  const isAsked = () => {
    supervisor.members.costLimits.recorded('t1');
    return cards.has(CARD);
  };
  assert.equal(isAsked(), true);
  await dispatch('amx:settings:cost-limit:set', [false]);
  assert.equal(cards.has(CARD), false);
  await dispatch('amx:settings:cost-limit:set', [true]);
  assert.equal(isAsked(), true);
  // A cost of 60 is below 70, so the card goes. With null the project's own limit is gone, and 60
  // is too much again.
  await dispatch('amx:repos:configure', [repo.id, { costLimit: { usd: 70 } }]);
  assert.equal(cards.has(CARD), false);
  await dispatch('amx:repos:configure', [repo.id, { costLimit: null }]);
  assert.equal(isAsked(), true);
});
