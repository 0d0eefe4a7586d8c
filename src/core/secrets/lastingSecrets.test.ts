import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Home, press, savedSecret, startHome, until } from '../../../test/standins/secretsHome.ts';
import type { SecretsView } from '../../shared/records/secretsView.ts';

const ranIn = ({ folder }: Home) => {
  const out = join(folder, 'out');
  return existsSync(out) ? readFileSync(out, 'utf8').trim().split('\n').length : 0;
};

/** A use that leaves a line behind each time it runs. */
function counting({ folder }: Home, ref: string, id: string) {
  const script = join(folder, 'count.sh');
  if (!existsSync(script)) writeFileSync(script, '#!/bin/sh\necho ran >> out\n', { mode: 0o700 });
  return { id, reason: 'x', env: { TOKEN: ref }, argv: ['./count.sh'], cwd: folder };
}

async function answered({ core }: Home, view: SecretsView, label: RegExp): Promise<SecretsView> {
  const pass = view.question?.answers.find((one) => label.test(one.label))?.pass;
  assert.ok(pass);
  return core.dispatch('amx:secrets:action', [{ kind: 'answer', pass }]);
}

test('decisions that are made at the same time, and about a long command, all hold after a restart', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { inject } = home.core.services.secretsFor('T1');
  const use = (id: string) => ({
    ...{ id, reason: 'x', env: { TOKEN: ref }, cwd: home.folder },
    argv: ['/bin/true', id, 'x'.repeat(5_000)],
  });
  const cards = [];
  for (const id of ['a', 'b']) cards.push(`card-secrets-use-${(await inject(use(id))).request}`);
  const { cardActions } = home.core.services;
  await Promise.all(cards.map((card) => cardActions.act(card, 'allow-always', 'chrome')));
  // One of them may have been told to look again.
  for (const { id } of home.core.services.cards.snapshot()) await press(home, id, /Always/);
  const later = await home.again();
  const view = await later.core.dispatch('amx:secrets:view', []);
  assert.deepEqual([view.availability, view.rules.length], ['available', 2]);
  for (const id of ['a', 'b']) {
    const again = await later.core.services.secretsFor('T1').inject({ ...use(id), id: `${id}2` });
    assert.equal(again.state, 'completed');
  }
});

test('a use that ran never runs again under its name, whatever became of the history', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const use = counting(home, ref, 'once');
  await home.core.services.secretsFor('T1').inject(use);
  await press(home, 'card-secrets-use-', /Always/);
  await until(() => ranIn(home) === 1);
  const receipts = () => home.core.services.secretsFor('T1').receipts();
  await until(async () => (await receipts())[0]?.state === 'completed');
  const question = await home.core.dispatch('amx:secrets:action', [{ kind: 'delete-history' }]);
  assert.deepEqual((await answered(home, question, /Delete/)).history, []);
  const names = readdirSync(home.folder, { recursive: true, encoding: 'utf8' });
  assert.ok(!names.some((name) => name.endsWith('history.jsonl')));
  const later = await home.again();
  assert.equal((await later.core.services.secretsFor('T1').inject(use)).state, 'completed');
  assert.equal(ranIn(home), 1);
  assert.equal((await later.core.dispatch('amx:secrets:view', [])).history.length, 0);
});

test('whoever looks while the first secret is saved takes nothing from it', async (t) => {
  const home = await startHome(t);
  const [before, saved] = await Promise.all([
    home.core.dispatch('amx:secrets:view', []),
    home.core.dispatch('amx:secrets:put', [{ label: 'First', value: 'value' }]),
  ]);
  assert.ok(['uninitialized', 'available'].includes(before.availability));
  assert.deepEqual([saved.availability, saved.entries.length], ['available', 1]);
});

test("a task's uses end with it", async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { inject } = home.core.services.secretsFor('T1');
  const { request } = await inject(counting(home, ref, 'late'));
  home.core.services.tasks.close('T1', { status: 'done', reason: 'settled', actor: 'host' });
  const { owner } = home.core.services.secrets;
  await until(() => owner.current?.requests.settled(request)?.state === 'cancelled');
  assert.equal(home.core.services.cards.snapshot().length, 0);
  assert.equal((await inject(counting(home, ref, 'later'))).state, 'unavailable');
});
