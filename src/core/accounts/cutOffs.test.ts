/*
 * Runs an AccountVault over a faked Claude login and checks which evidence ends a cut-off, what is
 * withheld meanwhile and what outlasts opening the vault anew. The fixture returns a world object
 * that the fakes read at the moment of each call, so a test changes the login, expiry or clock
 * there and then calls health to let the vault see it. Other tests cover naming, the switches for
 * credits, renewal ahead of expiry and adding a login that already has an account.
 */
import assert from 'node:assert/strict';
import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { SignInPerson } from '../../../test/standins/signInPerson.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { ClaudeStoreRead } from '../claude/login/store.ts';
import { ClaudeAuthBackend, type ClaudeAuthOptions } from '../claude/signIn.ts';
import { AccountVault } from './accountVault.ts';
import { CredentialHealthService } from './credentialHealthService.ts';
import { PiAccountBackend } from './piAccountBackend.ts';

const HOUR_MS = 3_600_000;
const START = 1_800_000_000_000;

/** A computer with a Claude login that the test can change, and a vault that can be opened again. */
async function home(t: TestContext, instead: Partial<ClaudeAuthOptions> = {}) {
  const folder = testFolder(t);
  const world = {
    now: START,
    login: { who: 'ada', written: 'w1' } as { who?: string; written: string } | undefined,
    expiresAt: START + 8 * HOUR_MS,
    renewals: 0,
  };
  // No login at all reads as unreadable, while a login without who is present with an empty
  // identity: a credential that can't be tied to anyone.
  const read = (): ClaudeStoreRead => {
    if (world.login === undefined) return { state: 'unreadable' };
    const { who, written } = world.login;
    const identity = who === undefined ? {} : { label: `${who}@example.com`, accountUuid: who };
    return {
      state: 'present',
      auth: { accessToken: written, expiresAt: world.expiresAt },
      identity,
      written,
    };
  };
  const now = () => world.now;
  const claude = new ClaudeAuthBackend({
    configDir: join(folder, '.claude'),
    readStore: async () => read(),
    client: async () => ({ state: 'ready', executable: '/claude', version: '2.1.234' }),
    available: () => true,
    access: () => ({}),
    // Counts the runs and reports success, but leaves written and expiresAt alone. A renewal
    // therefore never improves the credential by itself, which the renewal test needs to use up
    // its attempts.
    run: async () => {
      world.renewals += 1;
      return { code: 0, stdout: '{"loggedIn":true}', stderr: '' };
    },
    startSignIn: async () => assert.fail('a sign-in was started'),
    now,
    ...instead,
  });
  // Each call builds a new vault over the same accounts folder, which stands in for a restart: it
  // starts from what the earlier vault saved.
  const open = () => {
    const accountsDir = join(folder, 'accounts');
    const pi = new PiAccountBackend({
      modelsPath: join(folder, 'models.json'),
      catalogBaseUrl: 'http://127.0.0.1:9',
    });
    const vault = new AccountVault({ accountsDir, pi, claude, now });
    t.after(() => vault.close());
    vault.followServedLists({
      of: () => [{ provider: 'anthropic-claude', id: 'claude-opus-5-5', name: 'Opus', readsPictures: true }],
    });
    return vault;
  };
  const vault = open();
  const { id } = await vault.add('anthropic-claude', 'oauth', new SignInPerson());
  return { world, vault, open, id, folder };
}

test('a refused login is withheld at once, stays connected, and is so after a restart', async (t) => {
  const { vault, open, id, world } = await home(t);
  assert.equal(vault.availableModels().length, 1);
  vault.noteCutOff(id, { class: 'refused' });
  assert.deepEqual(
    [vault.servesSync(id), vault.withheldReason(id), vault.connectedSync(id)],
    [false, 'refused', true],
  );
  assert.deepEqual([vault.availableModels(), vault.availableModelsByAccount()], [[], []]);
  const [view] = await vault.views();
  assert.deepEqual([view?.connected, view?.needsReauth, view?.reason], [true, undefined, 'refused']);
  assert.deepEqual(await vault.renew(id, 'vendor_rejected'), { outcome: 'withheld' });
  assert.equal(world.renewals, 0);

  // A minute later the refusal is noted again and a looser no_headroom follows. Neither may
  // replace the first sighting, so since must still be START and not START + 60000.
  world.now += 60_000;
  vault.noteCutOff(id, { class: 'refused' });
  vault.noteCutOff(id, { class: 'no_headroom', resetsAt: START + HOUR_MS });
  const again = open();
  assert.equal(again.servesSync(id), false, 'before anything was read');
  const { stamp, ...held } = again.cutOff(id) ?? {};
  assert.deepEqual(held, { class: 'refused', since: START });
  assert.deepEqual([stamp?.written, stamp?.client], ['w1', '2.1.234']);
  world.login = { who: 'ada', written: 'w2' };
  await again.health(id, { fresh: true });
  again.noteReading(id, 90);
  again.noteAccepted(id);
  assert.equal(again.cutOff(id)?.class, 'refused', 'neither a renewal nor a reading ends a refusal');
  world.login = { who: 'grace', written: 'w3' };
  await again.health(id, { fresh: true });
  assert.equal(again.cutOff(id), undefined, 'another login does');
});

test('a stricter cut-off takes the place of a looser one, never the other way', async (t) => {
  const { vault, id } = await home(t);
  const spent = { class: 'no_headroom', resetsAt: START + HOUR_MS } as const;
  // The steps share one vault, so each starts from what the last one left. The first three name no
  // reset, one equal to now, and NaN; none gives a later time to end at, so nothing is held. After
  // signed_out the same spent allowance ranks lower and changes nothing.
  const steps = [
    [{ class: 'no_headroom' }, undefined],
    [{ class: 'no_headroom', resetsAt: START }, undefined],
    [{ class: 'no_headroom', resetsAt: Number.NaN }, undefined],
    [spent, 'no_headroom'],
    [{ class: 'signed_out' }, 'signed_out'],
    [spent, 'signed_out'],
    [{ class: 'refused' }, 'refused'],
    [{ class: 'signed_out' }, 'refused'],
  ] as const;
  for (const [cutOff, holds] of steps) {
    vault.noteCutOff(id, cutOff);
    assert.equal(vault.cutOff(id)?.class, holds, JSON.stringify(cutOff));
  }
  vault.noteCutOff('nobody', spent);
  assert.equal(vault.list().length, 1);
});

test('a sign-out ends when the credential is written anew, and is first told by what can be read', async (t) => {
  const { vault, id, world } = await home(t);
  const heard: string[] = [];
  vault.onChange(({ what }) => heard.push(what));
  // The sign-out below is noted while the store can't be read. Reading w1 afterwards leaves it
  // standing with w1 as its mark; w2 differs from that mark and ends it.
  world.login = undefined;
  await vault.health(id, { fresh: true });
  assert.equal((await vault.status(id)).connected, true);
  vault.noteCutOff(id, { class: 'signed_out' });
  world.login = { who: 'ada', written: 'w1' };
  await vault.health(id, { fresh: true });
  assert.equal(vault.cutOff(id)?.stamp?.written, 'w1');
  world.login = { who: 'ada', written: 'w2' };
  await vault.health(id, { fresh: true });
  assert.equal(vault.servesSync(id), true);
  assert.deepEqual(heard.filter((what) => what === 'cut-off').length, 2);
  vault.noteCutOff(id, { class: 'signed_out' });
  vault.noteAccepted(id);
  assert.equal(vault.servesSync(id), true, 'the provider accepted it after all');
});

test('a spent allowance stands until it is there again', async (t) => {
  const { vault, open, id, world } = await home(t);
  const resetsAt = START + HOUR_MS;
  const spend = (seen?: { readonly leftPercent: number }) =>
    vault.noteCutOff(id, { class: 'no_headroom', resetsAt }, seen);
  // The mark starts at 20 percent. The reading of 0 lowers it, the second 0 equals it, and 20 is
  // then more than 0, which ends the cut-off. A reading equal to the mark does not.
  spend({ leftPercent: 20 });
  assert.deepEqual(
    [vault.noteReading(id, 0), vault.noteReading(id, 0), vault.noteReading(id, 20)],
    [false, false, true],
  );
  // With no percentage given, the first reading sets the mark: 90 is taken over, 90 again is no
  // gain, and 91 ends it.
  spend();
  assert.deepEqual(
    [vault.noteReading(id, 90), vault.noteReading(id, 90), vault.noteReading(id, 91)],
    [false, false, true],
  );

  spend();
  // w2 is a new write by the same login, and w3 names nobody. A spent allowance ends on a read
  // just when the login is known to differ, so both leave it standing.
  world.login = { who: 'ada', written: 'w2' };
  await vault.health(id, { fresh: true });
  world.login = { written: 'w3' };
  await vault.health(id, { fresh: true });
  assert.equal(vault.servesSync(id), false, 'the same login, or one that cannot be told');
  // This read carries a different login, which ends the cut-off, and its identity gives the
  // account a new label. The reopened vault shows that the end was saved too.
  vault.noteCredentialRead(id, { login: 'another' }, { label: 'grace@example.com' });
  assert.deepEqual([open().cutOff(id), vault.get(id)?.label], [undefined, 'grace@example.com']);

  spend();
  // Credits count for nothing until the switch is on. Even then it takes noteCreditsAvailable to
  // put them to use: servesOnCredits is false before that call and true after it.
  assert.equal(vault.noteCreditsAvailable(id), false);
  vault.setKeepGoingOnCredits(id, true);
  assert.deepEqual(
    [vault.servesOnCredits(id), vault.noteCreditsAvailable(id), vault.servesOnCredits(id)],
    [false, true, true],
  );
  spend();
  // The reset counts as reached at the very moment it names: with now equal to resetsAt the
  // account serves before any new read. The health call then leaves the record without a cut-off.
  world.now = resetsAt;
  assert.equal(vault.servesSync(id), true);
  await vault.health(id, { fresh: true });
  assert.equal(vault.get(id)?.cutOff, undefined);
});

test('only accounts that have them take the switches for credits and saved resets', async (t) => {
  const { vault, id } = await home(t);
  const { id: grok } = await vault.add('xai', 'api_key', new SignInPerson('xai-key'));
  assert.throws(() => vault.setKeepGoingOnCredits(grok, true), {
    message: 'This account cannot keep going on credits.',
  });
  const words = { message: 'Only a Codex account can use saved resets on its own.' };
  assert.throws(() => vault.setUseSavedResets(id, true), words);
  vault.setKeepGoingOnCredits(id, true);
  vault.setKeepGoingOnCredits(id, false);
  assert.deepEqual([vault.keepsGoingOnCredits(id), vault.usesSavedResets(id)], [false, false]);
  assert(!('keepGoingOnCredits' in (vault.get(id) ?? {})));
});

test('a Claude account is named after its login until the person names it', async (t) => {
  const { vault, id, world } = await home(t);
  assert.equal(vault.get(id)?.label, 'ada@example.com');
  world.login = undefined;
  await vault.health(id, { fresh: true });
  assert.equal(vault.get(id)?.label, 'ada@example.com');
  // A name given by the person is not overwritten by a later login, which shows in identity alone.
  vault.rename(id, 'Work');
  world.login = { who: 'grace', written: 'w2' };
  const [view] = await vault.views();
  assert.deepEqual([view?.label, view?.identity?.label], ['Work', 'grace@example.com']);
  assert(!('ownName' in (view ?? {})));
  const again = await vault.add('anthropic-claude', 'oauth', new SignInPerson()).catch(() => undefined);
  assert.deepEqual([again?.id ?? id, vault.list().length], [id, 1], 'one login makes one account');
});

test('a credential is renewed ahead of its expiry, and the attempts start again with each sound reading', async (t) => {
  const { vault, id, world } = await home(t);
  const service = new CredentialHealthService({
    host: {
      listEnabled: () => vault.list().map((account) => account.id),
      health: (accountId) => vault.health(accountId, { fresh: true }),
      renew: (accountId, reason) => vault.renew(accountId, reason),
    },
    maxAttempts: 2,
  });
  await service.tick();
  assert.equal(world.renewals, 0);
  // Each round puts the expiry one minute ahead and ticks four times, but maxAttempts allows two
  // renewals. The reading with an hour left then clears the attempts, so the total goes 2, 4, 6.
  for (let round = 0; round < 3; round += 1) {
    world.expiresAt = world.now + 60_000;
    for (let pass = 0; pass < 4; pass += 1) await service.tick();
    assert.equal(world.renewals, 2 * (round + 1));
    world.expiresAt = world.now + HOUR_MS;
    await service.tick();
  }
  // The credential has expired, yet a refused account must cost no further renewal, so the total
  // stays at 6.
  world.expiresAt = world.now;
  vault.noteCutOff(id, { class: 'refused' });
  await service.tick();
  assert.equal(world.renewals, 6);
});

test("an in-process account's sign-out ends with a new write of its own store", async (t) => {
  const { vault, folder } = await home(t);
  const { id } = await vault.add('xai', 'api_key', new SignInPerson('xai-key'));
  const file = join(folder, 'accounts', 'xai', id, 'auth.json');
  vault.noteCutOff(id, { class: 'signed_out' });
  await vault.health(id, { fresh: true });
  assert.equal(vault.withheldReason(id), 'signed_out');
  const { mtimeMs } = statSync(file);
  // The same bytes are written back, so the contents can't tell the two states apart. The next
  // assertion makes sure that the file's time has moved before the vault is asked.
  writeFileSync(file, readFileSync(file));
  assert.notEqual(statSync(file).mtimeMs, mtimeMs);
  await vault.health(id, { fresh: true });
  assert.equal(vault.servesSync(id), true);
});

test('spent credits that name no reset are held against the latest reading', async (t) => {
  const { vault, id } = await home(t);
  vault.noteCutOff(id, { class: 'no_headroom' });
  assert.equal(vault.cutOff(id), undefined, 'nothing would end it');
  // From here on the vault can ask for the latest reading and borrow its reset time and
  // percentage, so the same bare cut-off that was dropped above is now held.
  vault.holdAgainstReadings(() => ({ resetsAt: START + HOUR_MS, leftPercent: 3 }));
  vault.noteCutOff(id, { class: 'no_headroom' });
  const { resetsAt, leftPercent } = vault.cutOff(id) ?? {};
  assert.deepEqual([resetsAt, leftPercent], [START + HOUR_MS, 3]);
});

test('a cut-off holds also while the list of accounts cannot be written, and is saved with the next change', async (t) => {
  const { vault, open, id, folder } = await home(t);
  const told = t.mock.method(console, 'error', () => {});
  const accounts = join(folder, 'accounts');
  // A plain file takes the place of the accounts folder, so saving below it fails. The cut-off
  // must still hold in memory, with one logged error.
  renameSync(accounts, `${accounts}.away`);
  writeFileSync(accounts, 'no folder');
  vault.noteCutOff(id, { class: 'refused' });
  assert.deepEqual([vault.servesSync(id), told.mock.callCount()], [false, 1]);
  rmSync(accounts);
  renameSync(`${accounts}.away`, accounts);
  // Renaming saves the list again, and the refusal goes out with it, as the reopened vault shows.
  vault.rename(id, 'Mine');
  assert.equal(open().cutOff(id)?.class, 'refused');
});

test('connecting a login whose account is switched off takes it up as it is, and switches it on', async (t) => {
  const { vault, id } = await home(t);
  vault.setEnabled(id, false);
  const account = await vault.add('anthropic-claude', 'oauth', new SignInPerson());
  assert.deepEqual([account.id, account.enabled, vault.list().length], [id, true, 1]);
});
