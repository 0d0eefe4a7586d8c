/*
 * Lets an app die by SIGKILL around the calls of its crewmate, then opens the same data folder in
 * this process and compares what was kept. In the first test three runs die in one folder, and the
 * records they left must match the answers stored beside them. The same calls are then repeated
 * with a callback that throws, to show that a record is not kept without its answer. In the second
 * test a server kills the app while it handles the app's write, so the write has arrived but the
 * app never learned how it ended.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { test } from 'node:test';
import { ANSWERS, askAll } from './standins/appWithCalls.ts';
import { outsideMcp } from './standins/outsideMcp.ts';
import { testCore, testFolder, testHost } from './standins/testCore.ts';

const APP = join(import.meta.dirname, 'standins', 'appWithCalls.ts');

test('what a crewmate did is there once with its answer, though the app was killed before that went out', async (t) => {
  const folder = testFolder(t);
  // The words only set the number of runs. Each run gets nothing but the folder, so it can know of
  // the run before it only from there, and `spawnSync` keeps two runs from overlapping.
  for (const _ of ['report', 'card', 'followup']) {
    const { signal } = spawnSync(process.execPath, [APP, folder], { stdio: ['ignore', 'ignore', 'inherit'] });
    assert.equal(signal, 'SIGKILL');
  }
  const { services } = await testCore(t, testHost(folder));
  const { tasks, cards, settings } = services;
  const there = () => ({
    reports: tasks.timeline('t1').filter(({ kind }) => kind === 'report').length,
    cards: cards.about('t1').map(({ title }) => title),
    others: tasks.list().flatMap(({ id, title }) => (id === 't1' ? [] : title)),
  });
  // Hides the imported `once` within this test. A call carried out twice would show as a count of
  // 2 or as a second title.
  const once = { reports: 1, cards: ['Which tone?'], others: ['Oil it'] };
  assert.deepEqual(there(), once);
  // The answers name the records themselves, by card id and task key, so an answer that was kept
  // for another record fails here too.
  assert.deepEqual(settings.get(ANSWERS), {
    report: 'Reported.',
    card: cards.about('t1')[0]?.id,
    followup: `Filed ${tasks.list().find(({ id }) => id !== 't1')?.key} "Oil it". The steerwright decides when it starts.`,
  });

  const { signal } = new AbortController();
  const refused: string[] = [];
  // Notes the answer before it throws, so that the count of 3 below proves each rejection came
  // after an answer had been made.
  const alongside = (answer: string) => {
    refused.push(answer);
    throw new Error('No room for the answer');
  };
  for (const only of ['report', 'card', 'followup']) {
    const asked = askAll(services, (id) => (id === only ? { id, signal, alongside } : undefined));
    await assert.rejects(asked, /No room/);
  }
  assert.equal(refused.length, 3);
  assert.deepEqual(there(), once, 'without its answer nothing is kept');
});

test('a write that had left for a server as the app was killed is unknown, and never leaves again', async (t) => {
  const folder = testFolder(t);
  const outside = await outsideMcp(t);
  const program = join(import.meta.dirname, 'standins', 'appWithServer.ts');
  // Not `spawnSync` as above: the server answers from this process, which must stay free while the
  // app runs.
  const app = spawn(process.execPath, [program, folder, outside.url], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  // Nothing is awaited between the spawn and this line or the wait for the exit, so neither the
  // write nor the exit can come too early to be noticed.
  outside.during = async () => void app.kill('SIGKILL');
  const [, signal] = await once(app, 'exit');
  assert.equal(signal, 'SIGKILL');

  const { services } = await testCore(t, testHost(folder));
  const { tasks, integrations } = services;
  const held = tasks.get('t1')?.delivery?.writeAsks;
  assert.deepEqual(
    held?.map(({ outcome }) => outcome?.kind),
    ['unknown'],
  );
  // Brings the new app into touch with the server again, which would be the occasion to send the
  // write a second time. The server's list spans both apps, so one entry means one write in all.
  await integrations.check('mcp');
  assert.equal(integrations.view().integrations[0]?.health, 'ok');
  assert.deepEqual(outside.calls, [{ tool: 'write', input: { text: 'apples' } }]);
});
