import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { ANSWERS, askAll } from './standins/appWithCalls.ts';
import { testCore, testFolder, testHost } from './standins/testCore.ts';

const APP = join(import.meta.dirname, 'standins', 'appWithCalls.ts');

test('what a crewmate did is there once with its answer, though the app was killed before that went out', async (t) => {
  const folder = testFolder(t);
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
  const once = { reports: 1, cards: ['Which tone?'], others: ['Oil it'] };
  assert.deepEqual(there(), once);
  assert.deepEqual(settings.get(ANSWERS), {
    report: 'Reported.',
    card: cards.about('t1')[0]?.id,
    followup: `Filed ${tasks.list().find(({ id }) => id !== 't1')?.key} "Oil it". The steerwright decides when it starts.`,
  });

  const { signal } = new AbortController();
  const refused: string[] = [];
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
