/*
 * Disturbs a whole home and checks what the person and the tasks get to see afterwards: files
 * spoiled, put back or deleted, a key that is gone, a dialog overtaken by a cancel, an app that
 * ends in the middle of work. The tests act as the app's window through `dispatch` and as a task's
 * shell through `secretsFor`. What has to survive lies in the home's folder, from which `again()`
 * starts the app once more. The order of steps matters, since a disturbance must fall after the
 * state it disturbs exists.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { press, savedSecret, startHome } from '../../../test/standins/secretsHome.ts';
import { until } from '../../../test/standins/until.ts';
import type { SecretsAction } from '../../shared/records/secretsView.ts';
import type { SecretRecoveryFiles } from '../host.ts';
import { secretOps } from './secretOps.ts';
import { openOnceUnlocked } from './startSecrets.ts';

/** A home whose saved copy stays in memory. */
async function homeWithCopy(
  t: TestContext,
  held: { copy?: Awaited<ReturnType<SecretRecoveryFiles['read']>> },
) {
  // The caller owns `held`, so two homes that are given the same object share one saved copy, as
  // two computers with the same recovery files would.
  const home = await startHome(t, {
    secretRecoveryFiles: {
      save: async (archive, key) => {
        // Copies both arrays, so nothing that the caller does to its own afterwards reaches the
        // saved ones.
        held.copy = { archive: Uint8Array.from(archive), key: Uint8Array.from(key) };
        return 'saved';
      },
      // Each read gives out a fresh key, so a reader may wipe it and a second restore still finds
      // it whole. Before any backup the answer is undefined.
      read: async () => held.copy && { archive: held.copy.archive, key: Uint8Array.from(held.copy.key) },
    },
  });
  const act = (kind: 'backup-recovery' | 'restore-recovery') =>
    home.core.dispatch('amx:secrets:action', [{ kind }]);
  return { home, act };
}

test('a file in the place of the recovered homes stops neither the app nor its secrets', async (t) => {
  const { home, act } = await homeWithCopy(t, {});
  await savedSecret(home);
  await act('backup-recovery');
  // A plain file now holds the path, so no folder can be made there and the restore has to fail.
  writeFileSync(join(home.folder, 'secrets', 'recovered'), '');
  const refused = await act('restore-recovery');
  // The refusal must leave the present secrets open and complete, not halfway exchanged.
  assert.deepEqual([refused.availability, refused.entries.length], ['available', 1]);
  const later = await home.again();
  assert.equal((await later.core.dispatch('amx:secrets:view', [])).entries.length, 1);
});

test('an earlier value that somebody puts back is used no more, and lost decisions cost no secret', async (t) => {
  const home = await startHome(t);
  const values = join(home.folder, 'secrets/values');
  const first = await savedSecret(home, 'Deploy token', 'old');
  const gone = await savedSecret(home, 'Gone');
  // Keeps the stored values as they are before the change: "Deploy token" in its first version,
  // and "Gone" still there.
  cpSync(values, join(home.folder, 'kept'), { recursive: true });
  const { ref, version: expectedVersion, revision: expectedRevision } = first;
  const replaced = { ref, label: first.label, expectedVersion, expectedRevision, value: 'new' };
  assert.match((await home.core.dispatch('amx:secrets:put', [replaced])).message ?? '', /Saved/i);
  const asked = await home.core.dispatch('amx:secrets:action', [{ kind: 'forget', ref: gone.ref }]);
  // Forgetting first raises a question, and only the pass of its last answer carries it out.
  const pass = asked.question?.answers.at(-1)?.pass ?? '';
  await home.core.dispatch('amx:secrets:action', [{ kind: 'answer', pass }]);
  // The app ends before the older files are laid back, so it can't write over them or go on with
  // what it holds in memory.
  await home.core.dispose();
  cpSync(join(home.folder, 'kept'), values, { recursive: true });
  const log = t.mock.method(console, 'error', () => {});
  const later = await home.again();
  const { entries } = await later.core.dispatch('amx:secrets:view', []);
  // The older files don't win: the replaced secret stays at version 2, and "Gone" doesn't come
  // back although its file did.
  assert.deepEqual(
    entries.map(({ label, version }) => [label, version]),
    [['Deploy token', 2]],
  );
  assert(log.mock.calls.some(({ arguments: [words] }) => /isn't what was saved last/.test(String(words))));

  await later.core.dispose();
  for (const name of readdirSync(join(home.folder, 'secrets'))) {
    // Takes away the decisions but leaves the values, which is the second disturbance of this
    // test.
    if (name.startsWith('authority-')) rmSync(join(home.folder, 'secrets', name));
  }
  const { core, person } = await later.again();
  const act = (action: SecretsAction) => core.dispatch('amx:secrets:action', [action]);
  const { availability, question } = await act({ kind: 'unlock' });
  assert.deepEqual([availability, question?.about], ['tampered', { kind: 'decisions' }]);
  // Makes the person decline the next confirmation, so the answer alone must not reopen the store.
  person.answers.push(false);
  assert.equal(
    (await act({ kind: 'answer', pass: question?.answers[1]?.pass ?? '' })).availability,
    'tampered',
  );
  // Unlocking again raises a new question, and the pass is taken from that one. This time the
  // confirmation isn't declined.
  const again = await act({ kind: 'unlock' });
  const back = await act({ kind: 'answer', pass: again.question?.answers[1]?.pass ?? '' });
  assert.equal(back.availability, 'available', back.message);
  // Had the version been lost with the decisions, the earlier value could count as the current one
  // again.
  assert.equal(back.entries.find(({ label }) => label === 'Deploy token')?.version, 2);
});

test('no new key takes the place of a recovered one that is gone', async (t) => {
  const held = {};
  const first = await homeWithCopy(t, held);
  await savedSecret(first.home);
  await first.act('backup-recovery');
  // On a computer that had no secrets of its own.
  const { home, act } = await homeWithCopy(t, held);
  assert.equal((await act('restore-recovery')).entries.length, 1);
  // The recovered secrets are there, but the key that they need has left the computer's store.
  home.store.items.delete('root');
  const put = await home.core.dispatch('amx:secrets:put', [{ label: 'New', value: 'x' }]);
  // Saving has to report "lost" and leave "root" absent. A key made here would not open what is
  // already sealed.
  assert.deepEqual([put.availability, home.store.items.has('root')], ['lost', false]);
  // The same saved copy is read a second time and brings the secret back.
  assert.equal((await act('restore-recovery')).entries.length, 1);
});

test('whoever has no way to confirm hears that, and not that they cancelled', async (t) => {
  const { home, act } = await homeWithCopy(t, {});
  await savedSecret(home);
  // The person can't confirm at all here, and the text says what would help. Both actions must
  // pass it on in their message.
  home.person.missing = async () => 'sudo install it';
  for (const kind of ['backup-recovery', 'restore-recovery'] as const) {
    assert.match((await act(kind)).message ?? '', /sudo install it/);
  }
});

test('a use that is taken back during the dialog leaves no decision behind', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { inject, cancel } = home.core.services.secretsFor('T1');
  await inject({ id: 'a', reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder });
  // Runs while the dialog is open, so the use is already withdrawn when "Always" is confirmed. No
  // lasting rule may come of that.
  home.person.meanwhile = async () => void (await cancel('a'));
  await press(home, 'card-secrets-use-', /Always/);
  assert.equal((await home.core.dispatch('amx:secrets:view', [])).rules.length, 0);
});

test('whoever waits for a tool that ended with the app is told at the next start', async (t) => {
  const home = await startHome(t);
  await savedSecret(home);
  const { services, dispatch } = home.core;
  // The tool creates "began" to show that it runs, then sleeps far longer than the test takes, so
  // only the end of the app can stop it.
  const from = {
    tool: 'vault',
    source: { run: ['sh', '-c', 'touch began; sleep 600'] },
    reads: 'value',
    secrets: [{ name: 'A' }],
  };
  await services.secretsFor('T1').bring({ id: 'slow', reason: 'x', from }, home.folder);
  const pass = services.cards.snapshot()[0]?.actions.find((one) => one.default)?.id ?? '';
  // Not awaited, because it settles only when the tool ends. The catch keeps a rejection from
  // failing the test while the app goes down.
  const pressed = dispatch('amx:secrets:bring', [{ pass, picked: ['s1'] }]).catch(() => {});
  // Without this wait the restart could come before the tool has started, and the test would prove
  // nothing.
  await until(() => existsSync(join(home.folder, 'began')));
  const later = await home.again();
  await pressed;
  const told = JSON.stringify(later.core.services.inbox.allFor('T1'));
  assert.match(told, /secret-bring-ended.*withdrawn/);
});

test('an ask is withdrawn by its name, also where a use had the same one', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { secretsFor, secretsCatalog, cards } = home.core.services;
  const command = secretsFor('T1');
  await command.inject({ id: 'a', reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder });
  await command.cancel('a');
  // Takes the name of the use that was just withdrawn. The cancel below carries only "a", so it
  // must not stop at the ended use and leave the ask standing.
  await command.askToKeep({ id: 'a', reason: 'x', secrets: [{ name: 'Other' }] });
  const serve = secretOps(command, secretsCatalog);
  const { signal } = new AbortController();
  const call = { op: 'secrets.cancel', command: 'secrets', task: 'T1', input: { id: 'a' } };
  await serve({ ...call, signal, cwd: home.folder, timeLeft: undefined });
  assert.equal(cards.snapshot().length, 0);
});

test('an ask whose record was spoiled leaves no dead card, and can be made again', async (t) => {
  const home = await startHome(t);
  await savedSecret(home);
  const ask = { id: 'a', reason: 'x', secrets: [{ name: 'Other' }] };
  await home.core.services.secretsFor('T1').askToKeep(ask);
  // A lone bracket isn't valid JSON, so the next start can't read which asks were waiting.
  writeFileSync(join(home.folder, 'secrets', 'secret-asks.json'), '[');
  const { core } = await home.again();
  const { cards, inbox, secretsFor } = core.services;
  assert.equal(cards.snapshot().length, 0);
  assert.match(JSON.stringify(inbox.allFor('T1')), /secret-ask-ended.*withdrawn/);
  // The same id is free again, so the task can repeat its ask word for word after hearing that it
  // was withdrawn.
  assert.equal((await secretsFor('T1').askToKeep(ask)).state, 'waiting');
  const pass = cards.snapshot()[0]?.actions.find((one) => one.default)?.id ?? '';
  const kept = await core.dispatch('amx:secrets:keep', [{ pass, values: [{ field: 's1', value: 'v' }] }]);
  assert.equal(kept.kept, true);
});

test('a store that is locked at the start is looked at again', async () => {
  const answers = ['locked', 'locked', 'uninitialized'] as const;
  let looks = 0;
  // Gives one answer per look. Two say "locked" and the third doesn't, so exactly three looks are
  // expected; a fourth would raise the count and fail the test.
  const ready = async () => answers[looks++] ?? 'unavailable';
  await openOnceUnlocked({ ready }, new AbortController().signal, [1, 1]);
  assert.equal(looks, 3);
});

test('a lasting permission ends where a file has come that decides what the program does', async (t) => {
  const home = await startHome(t);
  await savedSecret(home);
  const command = home.core.services.secretsFor('T1');
  // The option's value is what matters: checkProgram strips "--from=" and looks for "rules" in the
  // folder. While no such file exists, the command counts as repeatable.
  const use = (id: string) =>
    command.inject({
      ...{ id, reason: 'To deploy.', env: { TOKEN: 'deploy-token' } },
      ...{ argv: ['/bin/echo', '--from=rules'], cwd: home.folder },
    });
  assert.equal((await use('first')).state, 'waiting');
  await press(home, 'card-secrets-use-', /Always/);
  await until(async () => (await command.receipts())[0]?.state === 'completed');
  // The rule from "Always" covers the same words, so no card is needed.
  assert.notEqual((await use('again')).state, 'waiting');
  // The words stay the same, but "rules" now names a file that this account can change. The
  // command no longer counts as repeatable, and the person is asked again.
  writeFileSync(join(home.folder, 'rules'), '');
  assert.equal((await use('with-a-file')).state, 'waiting');
});
