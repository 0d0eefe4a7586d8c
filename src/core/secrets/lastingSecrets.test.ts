/*
 * Drives the secrets services through a whole started core: typically a test saves a secret, asks
 * for uses of it as task T1, presses the cards that come of them, and looks at the view, the
 * receipts and what really ran. A Home carries what the steps share: the core, the store that
 * holds the keys, the person who confirms, and a folder. Starting it again keeps what was saved,
 * so what still holds then was not only in memory. A run ends later than the press that allows it,
 * so tests wait for its end before they count.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync, sign } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Home, press, savedSecret, startHome } from '../../../test/standins/secretsHome.ts';
import { until } from '../../../test/standins/until.ts';
import type { SecretBringEnded } from '../../shared/records/secretBring.ts';
import type { SecretsView } from '../../shared/records/secretsView.ts';
import type { CardClick } from '../cards/cardClick.ts';
import type { SecretRecoveryFiles } from '../host.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import { approvalWords, SecretApprovers } from './approvers.ts';
import { SecretBrings } from './secretBrings.ts';

/**
 * Counts the lines that the script of counting() has left in the home's folder. No file means that
 * nothing ran yet, which is 0.
 */
const ranIn = ({ folder }: Home) => {
  const out = join(folder, 'out');
  return existsSync(out) ? readFileSync(out, 'utf8').trim().split('\n').length : 0;
};

/** A use that leaves a line behind each time it runs. */
function counting({ folder }: Home, ref: string, id: string) {
  const script = join(folder, 'count.sh');
  if (!existsSync(script)) writeFileSync(script, '#!/bin/sh\necho ran >> out\n', { mode: 0o700 });
  // A saved decision names the arguments, folder, variables and contents of a run, but not its id.
  // Two of these uses with different ids are therefore the same run to a rule, and different ones
  // to the history.
  return { id, reason: 'x', env: { TOKEN: ref }, argv: ['./count.sh'], cwd: folder };
}

/**
 * Deleting takes two steps: the first action only brings a view with a question, and the pass of
 * the chosen answer carries it out.
 */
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
  // Both presses are under way before either has saved its rule. Each rule has to be added to the
  // decisions as they are at its turn, or the later one would wipe out the earlier.
  await Promise.all(cards.map((card) => cardActions.act(card, 'allow-always', 'chrome')));
  // One of them may have been told to look again.
  for (const { id } of home.core.services.cards.snapshot()) await press(home, id, /Always/);
  const later = await home.again();
  const view = await later.core.dispatch('amx:secrets:view', []);
  assert.deepEqual([view.availability, view.rules.length], ['available', 2]);
  for (const id of ['a', 'b']) {
    // The use "a2" still has "a" among its arguments, so the saved rule fits it, while its new id
    // keeps an old receipt from answering. Completed without a press means that the rule held.
    const again = await later.core.services.secretsFor('T1').inject({ ...use(id), id: `${id}2` });
    assert.equal(again.state, 'completed');
  }
});

test('a use that ran never runs again under its name, whatever became of the history', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const use = counting(home, ref, 'once');
  await home.core.services.secretsFor('T1').inject(use);
  // The saved rule would let the same run through again without a question, so only the memory of
  // the id can stop a second one.
  await press(home, 'card-secrets-use-', /Always/);
  await until(() => ranIn(home) === 1);
  const receipts = () => home.core.services.secretsFor('T1').receipts();
  // The script writes its line before its end is recorded, so the line alone does not show that
  // the history is at rest.
  await until(async () => (await receipts())[0]?.state === 'completed');
  const question = await home.core.dispatch('amx:secrets:action', [{ kind: 'delete-history' }]);
  assert.deepEqual((await answered(home, question, /Delete/)).history, []);
  const names = readdirSync(home.folder, { recursive: true, encoding: 'utf8' });
  assert.ok(!names.some((name) => name.endsWith('history.jsonl')));
  const later = await home.again();
  // The answer is that of the first run: the count stays at 1, and the history stays empty
  // although the id is still known.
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
  // The look may come before or after the key is made, and either answer is right. It must not
  // report the secrets as lost or unavailable in between.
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
  // Closing the task does not wait for its uses, so their end is awaited here.
  await until(() => owner.current?.requests.settled(request)?.state === 'cancelled');
  assert.equal(home.core.services.cards.snapshot().length, 0);
  // This is the same function that took the first use while the task was open, so an earlier grant
  // of access does not outlast the task.
  assert.equal((await inject(counting(home, ref, 'later'))).state, 'unavailable');
});

/** What a task was told of its secrets, in order. */
const toldOf = ({ core }: Home) =>
  core.services.inbox
    .allFor('T1')
    .map((row) => JSON.stringify(row))
    .filter((words) => words.includes('secret-use-ended'));

test('a crewmate hears each end once, and nothing of what it took back itself', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { inject, cancel } = home.core.services.secretsFor('T1');
  const use = { reason: 'x', env: { TOKEN: ref }, cwd: home.folder };
  await inject({ ...use, id: 'withdrawn', argv: ['/bin/true'] });
  assert.equal((await cancel('withdrawn'))?.state, 'cancelled');
  // Half a second is long enough to catch the use while it runs.
  const running = await inject({ ...use, id: 'running', argv: ['sleep', '0.5'] });
  await press(home, 'card-secrets-use-', /Allow once/);
  const { owner } = home.core.services.secrets;
  await until(() => owner.current?.requests.status(running.request)?.state === 'executing');
  // It is too late to take it back, so its end is news.
  assert.equal((await cancel('running'))?.state, 'executing');
  await until(() => owner.current?.requests.settled(running.request));
  // One row for two ended uses: the run is told, the withdrawn one is not.
  assert.equal(toldOf(home).length, 1);
  // This use is still waiting at the restart, which ends it without the crewmate's doing, so it
  // becomes the second row.
  await inject({ ...use, id: 'waits', argv: ['/bin/true'] });
  const later = await home.again();
  assert.equal(later.core.services.cards.snapshot().length, 0);
  await later.core.dispatch('amx:secrets:view', []);
  await until(() => toldOf(later).length === 2);
  // Another start must find that this end was told already, and add no third row.
  const last = await later.again();
  await last.core.dispatch('amx:secrets:view', []);
  assert.equal(toldOf(last).length, 2);
  assert.match(toldOf(last).join(), /running.*waits/);
});

test('a copied value leaves the clipboard after a minute, and with the app', async (t) => {
  // Has to come before the home starts, so that the timer that clears the clipboard is the one
  // that the test moves.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const clipboard = { concealed: false, held: '', write: (_: Uint8Array) => true, clear: () => {} };
  clipboard.write = (value) => {
    // Turned into a string at once, so the test's copy stays readable even if the caller wipes its
    // bytes.
    clipboard.held = Buffer.from(value).toString();
    return true;
  };
  clipboard.clear = () => {
    clipboard.held = '';
  };
  const home = await startHome(t, { secretClipboard: clipboard });
  const { ref, version, revision } = await savedSecret(home);
  const copy = () => home.core.dispatch('amx:secrets:action', [{ kind: 'copy', ref, version, revision }]);
  // The person says no to the first copy, which must leave the clipboard empty. The next copy
  // finds no such answer waiting and goes through.
  home.person.answers.push(false);
  await copy();
  assert.equal(clipboard.held, '');
  await copy();
  assert.match(clipboard.held, /staple/);
  t.mock.timers.tick(61_000);
  assert.equal(clipboard.held, '');
  await copy();
  assert.match(clipboard.held, /staple/);
  // The timer has not moved since the last copy, so only closing the app can have cleared the
  // value.
  await home.core.dispose();
  assert.equal(clipboard.held, '');
});

test('what ran before a recovery never runs again, and the history goes whole', async (t) => {
  let saved: Awaited<ReturnType<SecretRecoveryFiles['read']>>;
  const home = await startHome(t, {
    secretRecoveryFiles: {
      save: async (archive, key) => {
        // Both are copied, because the caller may wipe its own arrays once they are saved.
        saved = { archive: Uint8Array.from(archive), key: Uint8Array.from(key) };
        return 'saved';
      },
      // The key is copied for each reader: one that wipes it would otherwise spoil the second
      // restore below.
      read: async () => saved && { archive: saved.archive, key: Uint8Array.from(saved.key) },
    },
  });
  const act = (kind: 'backup-recovery' | 'restore-recovery' | 'delete-history') =>
    home.core.dispatch('amx:secrets:action', [{ kind }]);
  const { ref } = await savedSecret(home);
  const { inject } = home.core.services.secretsFor('T1');
  const run = async (id: string) => {
    const { request } = await inject(counting(home, ref, id));
    await press(home, 'card-secrets-use-', /Allow once/);
    // The end has to be on record before the next step, or the backup could miss the run.
    await until(() => home.core.services.secrets.owner.current?.requests.settled(request));
  };
  await run('before');
  await act('backup-recovery');
  await run('after');
  assert.equal((await act('restore-recovery')).availability, 'available');
  for (const id of ['before', 'after']) {
    // The archive knows only "before"; "after" is known from the home that was in use until the
    // restore. Allowing once leaves no rule, so an id that was forgotten would be waiting here,
    // not completed.
    assert.equal((await inject(counting(home, ref, id))).state, 'completed');
  }
  // With its key gone, only the archive tells what ran.
  home.store.items.delete('root');
  const restored = await act('restore-recovery');
  // The one row is "before", which was all the history when the backup was made.
  assert.deepEqual([restored.availability, restored.history.length], ['available', 1]);
  assert.equal((await inject(counting(home, ref, 'before'))).state, 'completed');
  assert.equal(ranIn(home), 2);
  const cleared = await answered(home, await act('delete-history'), /Delete/);
  // Zero bytes means that the homes left behind by the restores keep no history either.
  assert.deepEqual([cleared.history.length, cleared.historyBytes], [0, 0]);
});

test('a decision whose answer was lost is looked up before the next one', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { inject } = home.core.services.secretsFor('T1');
  const use = (id: string) => ({
    ...{ id, reason: 'x', env: { TOKEN: ref }, cwd: home.folder, argv: ['/bin/true', id] },
  });
  await inject(use('a'));
  // The keyring takes it, breaks off, and is away for a moment.
  home.store.losesAnswer = true;
  home.person.meanwhile = () => {
    const { read } = home.store;
    home.store.read = async (slot) => {
      // Reads of the root still pass. The first read of another slot puts the real function back
      // and answers unavailable, so exactly one lookup fails.
      if (slot === 'root') return read.call(home.store, slot);
      home.store.read = read;
      return { kind: 'unavailable' };
    };
    home.person.meanwhile = () => {};
  };
  await press(home, 'card-secrets-use-', /Always/);
  const rules = async () => (await home.core.dispatch('amx:secrets:view', [])).rules.length;
  // Whether the rule was stored is not known yet, so it does not count yet.
  assert.equal(await rules(), 0);
  await press(home, 'card-secrets-use-', /Don't/);
  await inject(use('b'));
  await press(home, 'card-secrets-use-', /Always/);
  // Saving the rule for "b" first finds out that the one for "a" did arrive. Building on the older
  // decisions would have left 1.
  assert.equal(await rules(), 2);
  const later = await home.again();
  const view = await later.core.dispatch('amx:secrets:view', []);
  assert.deepEqual([view.availability, view.rules.length], ['available', 2]);
});

test('a tool that holds its output open is ended, and a yes that a phone gave too late only asks it again', async (t) => {
  const home = await startHome(t);
  const { services } = home.core;
  const { ref } = await savedSecret(home);
  const { owner, uses } = services.secrets;
  const told: SecretBringEnded[] = [];
  const brings = new SecretBrings({
    ...{ owner, uses, tasks: services.tasks, agentPrograms: services.agentPrograms },
    hostCards: { raiseHostCard: () => {}, withdrawHostCard: () => {} },
    ...{ environment: hostEnv, copies: join(home.folder, 'copies'), now: Date.now, lifetimeMs: 1_000 },
    unlock: async () => false,
    tell: (_, ended) => void told.push(ended),
  });
  // The shell ends at once, but the sleep in the background inherits its output and keeps it open
  // for ten minutes. Waiting for the output to close would outlast the lifetime of one second.
  const run = ['sh', '-c', 'sleep 600 & echo value'];
  const from = { tool: 'vault', source: { run }, reads: 'value', secrets: [{ name: 'Held' }] };
  await brings.bring('T1', { id: 'held', reason: 'x', from });
  const pass = brings.cardOf('card-secrets-bring-T1-held')?.actions[0]?.id ?? '';
  await brings.bringInto({ pass, picked: ['s1'] });
  assert.deepEqual([told[0]?.state, told.length], ['failed', 1]);
  // The one entry is the secret saved at the start: nothing of the printed value was kept.
  assert.equal((await home.core.dispatch('amx:secrets:view', [])).entries.length, 1);

  const clock = { ahead: 0 };
  // These approvers have a clock of their own, so the test can make an answer late without the use
  // itself growing old.
  const approvers = new SecretApprovers({
    ...{ owner, hostCards: services.cards.hostCards, now: () => Date.now() + clock.ahead },
    pairedDevices: () => [{ id: 'phone', name: 'Phone' }],
  });
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  approvers.switchOn('phone');
  await approvers.enroll({ device: 'phone', label: 'Phone', key }, 'phone');
  const click = approvers.cardOf('phone')?.actions[0]?.press?.({} as CardClick);
  assert.ok(click && 'first' in click);
  // The press only hands back the work to do, and the device is not enrolled until that work has
  // run.
  await click.first();
  const { request } = await services.secretsFor('T1').inject({
    ...{ id: 'a', reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder },
  });
  const signed = async () => {
    // Read anew for each signature, since the signed words cover the digest, the expiry and the
    // nonce of what is waiting at that moment.
    const { digest = '', expires = 0, nonce = '' } = (await approvers.approvals('phone')).waiting[0] ?? {};
    const words = Buffer.from(approvalWords({ request, digest, expires, nonce }));
    return { kind: 'allow', signature: sign('sha256', words, privateKey).toString('base64') } as const;
  };
  const late = await signed();
  clock.ahead = 3_600_000;
  // Signed at 0 and handed in an hour later, the yes is past its expiry. It is turned down, but
  // the use goes on waiting and can be answered again.
  assert.equal((await approvers.decideRemotely('phone', request, late))?.state, 'waiting');
  clock.ahead = 0;
  assert.equal((await approvers.decideRemotely('phone', request, await signed()))?.state, 'completed');
});

test('a keyring that was locked since ends no use: the press on its card opens it', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { request } = await home.core.services.secretsFor('T1').inject(counting(home, ref, 'a'));
  const { owner } = home.core.services.secrets;
  const opens = home.store.unlock;
  home.store.isLocked = true;
  home.store.unlock = async () => false;
  await press(home, 'card-secrets-use-', /Allow once/);
  // The failed unlock must neither end the use nor spend the press.
  assert.equal(owner.current?.requests.status(request)?.state, 'waiting');
  assert.match(home.core.services.cards.snapshot()[0]?.body ?? '', /Unlock your computer/);
  home.store.unlock = opens;
  await press(home, 'card-secrets-use-', /Allow once/);
  await until(() => owner.current?.requests.settled(request)?.state === 'completed');
  // Two presses and one run: the first one started nothing.
  assert.equal(ranIn(home), 1);
});
