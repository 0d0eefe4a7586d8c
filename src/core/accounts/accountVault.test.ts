/*
 * Runs the account vault against real files in a folder made for each test, with scripted people
 * answering the sign-in questions. Most of the checks look at two sides: what the vault answers,
 * and what is left on disk in the stores, the registry and the kept model lists. A restart is
 * played by closing one vault and opening another on the same folder, so whatever the second one
 * knows must have come from files. Interruptions are played by answers that do not come, by stops,
 * and by files that are torn, moved or deleted between two calls.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { filesWith } from '../../../test/standins/filesWith.ts';
import { SignInPerson } from '../../../test/standins/signInPerson.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { ClaudeAuthBackend } from '../claude/signIn.ts';
import { CredentialFile } from '../pi/credentialFile.ts';
import { catalogRefreshesSettled } from '../pi/modelRuntime.ts';
import { AccountVault, type AccountVaultOptions } from './accountVault.ts';
import { statusFromHealth } from './credentialHealth.ts';
import { PiAccountBackend } from './piAccountBackend.ts';

/** No test reaches the real catalog. */
const catalogBaseUrl = 'http://127.0.0.1:9';
/**
 * Distinctive enough that a search of the whole folder for this text finds copies of this one
 * credential and nothing else.
 */
const KEY = 'xai-a-key-that-nobody-else-has';

/**
 * The accounts folder is derived from `folder`, so passing the same folder again opens the same
 * accounts. `instead` is spread last and therefore replaces the defaults, among them a Claude
 * backend that reports itself unavailable. The vault is closed after the test even if the test
 * closed it already; the second close finds no sign-in left to stop.
 */
function open(t: TestContext, folder = testFolder(t), instead: Partial<AccountVaultOptions> = {}) {
  const accountsDir = join(folder, 'accounts');
  const vault = new AccountVault({
    accountsDir,
    pi: new PiAccountBackend({ modelsPath: join(folder, 'auth', 'models.json'), catalogBaseUrl }),
    claude: new ClaudeAuthBackend({ available: () => false, configDir: join(folder, '.claude') }),
    ...instead,
  });
  t.after(() => vault.close());
  return { vault, folder, accountsDir };
}

/**
 * The mask drops the file type bits that `mode` also carries: a regular file with mode 0o100600
 * comes out as '600'.
 */
const modeOf = (path: string) => (statSync(path).mode & 0o777).toString(8);

test('each account has a store of its own, and its name, switches and place are there after a restart', async (t) => {
  const { vault, folder, accountsDir } = open(t);
  assert.equal(vault.mayHoldAccounts(), false);
  const first = await vault.add('xai', 'api_key', new SignInPerson(` ${KEY}\n`));
  // One label is taken by now, so the numbering starts at 1 + 1 and gives "Account #2". API keys
  // are signed in under the new account's id, not the provider's, so a second one makes a second
  // account.
  const second = await vault.add('xai', 'api_key', new SignInPerson('xai-another'));
  assert.deepEqual([first.label, second.label, first.kind], ['Personal', 'Account #2', 'api_key']);
  const store = join(accountsDir, 'xai', first.id);
  assert.deepEqual([store, join(store, 'auth.json'), join(accountsDir, 'registry.json')].map(modeOf), [
    '700',
    '600',
    '600',
  ]);
  // The key may stand in the account's own store only, so neither the registry nor the kept model
  // list may repeat it.
  assert.deepEqual(filesWith(folder, KEY), [join(store, 'auth.json')]);
  const binding = vault.binding(first.id);
  assert.deepEqual(Object.keys(binding ?? {}), ['via', 'authPath', 'modelsPath']);
  assert(!JSON.stringify(binding).includes(second.id));

  assert(vault.availableModels().some(({ id }) => id === 'grok-4.7'));
  let served: string | undefined = 'grok-of-tomorrow';
  // While `served` is a string this is a list of one model; once it is undefined there is no list
  // at all, which the vault treats as "do not narrow" and not as "nothing is served".
  const of = () => served && [{ provider: 'xai', id: served, name: served, readsPictures: true }];
  vault.followServedLists({ of: () => of() || undefined });
  assert.deepEqual(vault.availableModels(), [], 'a model that the runtime does not know is not offered');
  served = undefined;
  assert(vault.availableModels().length > 0);
  assert.equal((await vault.resolveForQuota(first.id))?.apiKey, KEY, 'without the blanks around it');
  assert.equal(await vault.resolveForQuota('nobody'), undefined);
  vault.rename(second.id, 'Work laptop');
  vault.setEnabled(second.id, false);
  vault.setPin(second.id);
  await vault.close();

  const { vault: again } = open(t, folder);
  // No runtime has been asked for in this vault, so these models can only come from the list that
  // the first vault kept in the account's folder.
  const offered = again.availableModels();
  assert(
    offered.some(({ id }) => id === 'grok-4.7'),
    'before any runtime was made',
  );
  assert.equal(new Set(offered.map(({ id }) => id)).size, offered.length);
  const [, view] = await again.views();
  assert.deepEqual(
    [view?.label, view?.enabled, view?.pinned, view?.connected, view?.needsReauth],
    ['Work laptop', false, true, true, undefined],
  );
  // The second account was disabled before the restart, so this switches off the last one that
  // could offer models.
  again.setEnabled(first.id, false);
  assert.deepEqual(again.availableModels(), []);
});

test('a sign-in that fails or is stopped leaves nothing, whatever it had begun', async (t) => {
  const { vault, accountsDir } = open(t);
  // Stops itself when asked and then leaves the question open, so the sign-in can end only through
  // the stop and not through an answer. The closure may name `stopped` because it runs only after
  // the constant is set.
  const stopped = new SignInPerson((): Promise<string> => {
    stopped.stop();
    return new Promise(() => {});
  });
  const cases: readonly (readonly [SignInPerson, RegExp])[] = [
    [new SignInPerson(new Error('Sign in cancelled')), /^Error: Sign in cancelled$/],
    [new SignInPerson('  '), /No key was entered/],
    [stopped, /^Error: Sign in cancelled$/],
  ];
  for (const [person, words] of cases) {
    await assert.rejects(vault.add('xai', 'api_key', person), words);
  }
  // A failed sign-up clears its folder at once and again when the backend has settled. Closing
  // waits for that second clearing, so the folder is read only after the last deletion.
  await vault.close();
  assert.deepEqual(readdirSync(accountsDir), []);
  assert.equal(vault.mayHoldAccounts(), false);
});

test('a sign-in that the end of the app cut off leaves no key, and nobody else loses theirs', async (t) => {
  const { vault, folder, accountsDir } = open(t);
  const { id } = await vault.add('xai', 'api_key', new SignInPerson('xai-of-another'));
  await vault.close();
  const pi = new PiAccountBackend({ modelsPath: join(folder, 'models.json'), catalogBaseUrl });
  const cutOff = new Promise<void>((resolve) => {
    // The runtime is asked for after the key was saved and before the account is registered.
    // Hanging here freezes the sign-up in exactly that gap: a key on disk that no registry row
    // names.
    t.mock.method(pi, 'runtimeOf', () => {
      resolve();
      return new Promise(() => {});
    });
  });
  const claude = new ClaudeAuthBackend({ available: () => false, configDir: join(folder, '.claude') });
  // This promise never settles, so it is not awaited; `cutOff` tells when the gap is reached.
  void new AccountVault({ accountsDir, pi, claude }).add('xai', 'api_key', new SignInPerson(KEY));
  await cutOff;
  assert.equal(filesWith(folder, KEY).length, 1);

  const registry = readFileSync(join(accountsDir, 'registry.json'));
  // With an unreadable registry the vault can't tell an abandoned store from a registered one, so
  // its constructor must skip the clean-up. Putting the old bytes back lets the next vault delete
  // the unregistered store and keep the registered one.
  writeFileSync(join(accountsDir, 'registry.json'), '{torn');
  open(t, folder);
  assert.equal(filesWith(folder, KEY).length, 1, 'the list may name it');
  writeFileSync(join(accountsDir, 'registry.json'), registry);
  const { vault: again } = open(t, folder);
  assert.deepEqual(filesWith(folder, KEY), []);
  assert.equal((await again.resolveForQuota(id))?.apiKey, 'xai-of-another');
});

test('a window that was opened anew finds the sign-in that it had begun', async (t) => {
  const folder = testFolder(t);
  const opensHere = () => true;
  const pi = new PiAccountBackend({ modelsPath: join(folder, 'models.json'), catalogBaseUrl, opensHere });
  const { vault } = open(t, folder, { pi });
  const asked = Promise.withResolvers<string>();
  const lost = new SignInPerson((question) => {
    asked.resolve(question.message);
    return new Promise(() => {});
  });
  // The expectation is attached before anything is awaited, so the later rejection is already
  // handled. OAuth sign-ins are keyed by provider, which is why the second `add` below joins this
  // one instead of starting its own.
  const begun = assert.rejects(vault.add('openai-codex', 'oauth', lost), /^Error: Sign in cancelled$/);
  const question = await asked.promise;
  const anew = new SignInPerson();
  const joined = assert.rejects(vault.add('openai-codex', 'oauth', anew), /^Error: Sign in cancelled$/);
  // Nothing is awaited between the second `add` and this check: the call runs synchronously as far
  // as joining, and the pending question must have been passed on by then.
  assert.deepEqual(
    anew.questions.map(({ message }) => message),
    [question],
  );
  assert.deepEqual([anew.notices, anew.opened], [lost.notices, []]);
  // The stop comes from the person who joined, yet it ends the shared sign-in, so both calls
  // reject.
  anew.stop();
  await Promise.all([begun, joined]);
});

test('a Claude login that only its client knows of makes no account', async (t) => {
  const folder = testFolder(t);
  const claude = new ClaudeAuthBackend({
    available: () => true,
    configDir: join(folder, '.claude'),
    // The client claims to be logged in, but no credential lies in the config folder. The health
    // check after the login then finds the account unsigned, and the sign-up is undone.
    run: async () => ({ code: 0, stdout: '{"loggedIn":true}', stderr: '' }),
  });
  const { vault, accountsDir } = open(t, folder, { claude });
  await assert.rejects(vault.add('anthropic-claude', 'oauth', new SignInPerson()), /could not be read/);
  // The accounts folder exists here because the store is made before the login runs; only its
  // contents are swept away.
  assert.deepEqual([vault.list(), readdirSync(accountsDir)], [[], []]);
});

test('a provider that is not offered makes no folder, whatever its id says', async (t) => {
  const { vault, folder, accountsDir } = open(t);
  // A provider id becomes part of a folder path, so a relative path must be refused before it is
  // used. 'constructor' would be found by a careless lookup in a plain object. 'anthropic-claude'
  // is an offered provider, but its unavailable backend has no way to sign in.
  for (const providerId of [
    '../../escaped',
    'cursor',
    'constructor',
    '',
    'amazon-bedrock',
    'anthropic-claude',
  ]) {
    // Any error will do; the id is passed as the message to show which case did not reject.
    await assert.rejects(vault.add(providerId, 'oauth', new SignInPerson()), /./, providerId);
  }
  assert.equal(existsSync(accountsDir), false);
  assert.deepEqual(readdirSync(folder), []);
});

test('signing in again replaces the key, and stopping it changes nothing', async (t) => {
  const { vault, accountsDir } = open(t);
  const { id } = await vault.add('xai', 'api_key', new SignInPerson(KEY));
  const file = join(accountsDir, 'xai', id, 'auth.json');
  await assert.rejects(vault.signIn(id, new SignInPerson(new Error('Sign in cancelled'))));
  assert(readFileSync(file, 'utf8').includes(KEY));

  vault.noteCutOff(id, { class: 'signed_out' });
  assert.equal(vault.servesSync(id), false);
  // Both calls name the same account, so the second finds the first under way and joins it.
  // `other` brings no answer of its own, and both still succeed with the key that `one` enters.
  const [one, other] = [new SignInPerson(() => 'xai-new'), new SignInPerson()];
  await Promise.all([vault.signIn(id, one), vault.signIn(id, other)]);
  assert.equal(one.questions.length, 1, 'whoever asks meanwhile joins the sign-in');
  assert.equal((await vault.resolveForQuota(id))?.apiKey, 'xai-new');
  assert.equal(vault.servesSync(id), true);

  // One text is valid JSON of an unfamiliar shape, the other is no JSON at all. Both must lead to
  // a request to sign in again without the account being taken for signed out.
  for (const unreadable of ['{"xai":{"type":"oauth","token":"in a later form"}}', '{torn']) {
    writeFileSync(file, unreadable);
    await assert.rejects(vault.runtimeFor(id), /could not be read. Sign in again/);
    const { connected } = await vault.health(id, { fresh: true }).then(statusFromHealth);
    assert.equal(connected, true, 'what cannot be read is no sign-out');
  }
  await vault.health(id, { fresh: true });
  assert.equal(vault.withheldReason(id), 'unreadable');
  await assert.rejects(vault.signIn(id, new SignInPerson(new Error('Sign in cancelled'))));
  // The loop left '{torn' in the store. A cancelled sign-in must put back even bytes that nobody
  // can read.
  assert.equal(readFileSync(file, 'utf8'), '{torn');
  await vault.signIn(id, new SignInPerson(KEY));
  assert.equal(vault.servesSync(id), true);

  const stopping = new SignInPerson();
  const stopped = assert.rejects(vault.signIn(id, stopping), /^Error: Sign in cancelled$/);
  // The stopped sign-in is still registered when the next one arrives. That one must wait for it
  // to end and then begin afresh; joining it would pass on the cancellation.
  stopping.stop();
  await Promise.all([stopped, vault.signIn(id, new SignInPerson(KEY))]);

  // The app ended while the person signed in for an unreadable store.
  renameSync(file, `${file}.unreadable`);
  // The store itself is gone, but the copy set aside shows that there was a login, so the answer
  // is "unknown" and not signed out. A completed sign-in then deletes that copy.
  assert.equal((await vault.health(id, { fresh: true })).reason, 'unknown');
  await vault.signIn(id, new SignInPerson(KEY));
  assert.equal(existsSync(`${file}.unreadable`), false);

  // With no copy set aside either, the absence does count as a sign-out. The account still keeps
  // its place in the list, and a cancelled sign-in creates no store.
  rmSync(file);
  await vault.health(id, { fresh: true });
  assert.deepEqual([vault.connectedSync(id), vault.withheldReason(id)], [false, 'needs_reauth']);
  await assert.rejects(vault.signIn(id, new SignInPerson(new Error('Sign in cancelled'))));
  assert.equal(existsSync(file), false);
  assert.equal(vault.list().length, 1);
});

test('an account serves although nothing more can be saved about it', async (t) => {
  const { vault, folder } = open(t);
  const { id } = await vault.add('xai', 'api_key', new SignInPerson(KEY));
  await vault.close();
  const list = join(vault.folderOf(id) ?? '', 'catalog.json');
  rmSync(list);
  // A folder in the place of the list makes every attempt to write the file fail, and leaves
  // nothing to read after the restart.
  mkdirSync(list);
  const { vault: again } = open(t, folder);
  // Since no kept list can be read, models appear only once a runtime is made and its snapshot is
  // taken into memory.
  await again.runtimeFor(id);
  assert(again.availableModels().length > 0);
});

test('a removed account leaves no copy of its key', async (t) => {
  const { vault, folder, accountsDir } = open(t);
  const { id } = await vault.add('xai', 'api_key', new SignInPerson(KEY));
  vault.setPin(id);
  await vault.runtimeFor(id);
  const renewed = Promise.withResolvers<void>();
  // Holds a change of the credential open across the removal. It hands the key back only after the
  // folder is gone, and that late end must not bring the file back.
  const renewal = new CredentialFile(join(accountsDir, 'xai', id, 'auth.json')).modify('xai', async (key) => {
    await renewed.promise;
    return key;
  });
  const heard: string[] = [];
  vault.onChange(({ what }) => heard.push(what));
  assert.deepEqual(await vault.remove(id), {});
  renewed.resolve();
  await renewal;
  await vault.close();
  assert.deepEqual(filesWith(folder, KEY), []);
  // The provider's folder goes too, since this was its last account.
  assert.deepEqual(readdirSync(accountsDir), ['registry.json']);
  assert.deepEqual([vault.list(), vault.pinnedAccount('xai'), heard], [[], undefined, ['removed']]);
  assert.throws(() => vault.rename(id, 'x'), /no longer registered/);
});

test('what the list of accounts holds is never lost', async (t) => {
  const folder = testFolder(t);
  const registry = join(folder, 'accounts', 'registry.json');
  mkdirSync(join(folder, 'accounts'));
  const row = { kind: 'subscription_oauth', label: 'Personal', enabled: true, createdAt: 1 };
  // 'cursor' is not an offered provider, so its account is not shown, but its row and its pin must
  // survive each rewrite of the registry.
  const kept = { version: 1, accounts: [{ ...row, id: 'c', providerId: 'cursor' }], pins: { cursor: 'c' } };
  // `fromLater` is a field that this code doesn't know; it has to be written back unchanged. The
  // `cutOff` added to the row below is expected to be gone after the save.
  const kimi = { ...row, id: 'k', providerId: 'kimi-coding', kind: 'api_key', fromLater: 1 };
  const cutOff = { class: 'no_headroom', since: 1, resetsAt: null };
  writeFileSync(registry, JSON.stringify({ ...kept, accounts: [...kept.accounts, { ...kimi, cutOff }] }));
  const { vault } = open(t, folder);
  assert.deepEqual(
    (await vault.views()).map(({ id }) => id),
    ['k'],
  );
  vault.setPin('k');
  const saved = JSON.parse(readFileSync(registry, 'utf8'));
  assert.deepEqual(saved.accounts, [...kept.accounts, kimi]);
  assert.deepEqual(saved.pins, { cursor: 'c', 'kimi-coding': 'k' });

  writeFileSync(registry, '{not json');
  const { vault: unread } = open(t, folder);
  assert.deepEqual([unread.list(), unread.mayHoldAccounts()], [[], true]);
  // Adding an account writes the registry, so the unreadable one must first be moved aside with
  // its contents intact.
  await unread.add('xai', 'api_key', new SignInPerson(KEY));
  const aside = readdirSync(join(folder, 'accounts')).filter((name) => name.includes('unreadable'));
  assert.equal(readFileSync(join(folder, 'accounts', aside[0] ?? ''), 'utf8'), '{not json');
});

test('an app that runs for days learns of new models', async (t) => {
  const grok = {
    id: 'grok-live',
    name: 'Grok Live',
    api: 'openai-responses',
    baseUrl: catalogBaseUrl,
    reasoning: false,
  };
  const live = JSON.stringify([{ ...grok, input: ['text'], cost: {}, contextWindow: 1, maxTokens: 1 }]);
  let isReady = false;
  const server = createServer((_, response) => {
    if (!isReady) return void response.writeHead(500).end();
    response.setHeader('last-modified', new Date(Date.now() + 86_400_000).toUTCString()).end(live);
  });
  // Port 0 lets the system choose a free port, so the address can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const folder = testFolder(t);
  const modelsPath = join(folder, 'models.json');
  const pi = new PiAccountBackend({ modelsPath, catalogBaseUrl: `http://127.0.0.1:${port}` });
  let now = Date.now();
  const { vault } = open(t, folder, { pi, now: () => now });
  const { id } = await vault.add('xai', 'api_key', new SignInPerson(KEY));
  // Lets the refresh begun by the sign-in run into the 500 answers first. If the server were ready
  // earlier, that refresh could bring the live model and the age check would go untested.
  await catalogRefreshesSettled();
  isReady = true;
  // The clock has not moved since the list was taken, so it is 0 ms old and no refresh is due.
  await vault.refreshCatalogs();
  const isOffered = () => vault.availableModels().some((model) => model.id === 'grok-live');
  assert(!isOffered());
  // Exactly the maximum age: taken at T, the list is due when T + 86,400,000 <= now, and both
  // sides are now equal.
  now += 86_400_000;
  await vault.refreshCatalogs();
  assert(isOffered());
  await vault.close();

  rmSync(join(vault.folderOf(id) ?? '', 'catalog.json'));
  const { vault: moved } = open(t, folder);
  assert.deepEqual(moved.availableModels(), []);
  // With an endless maximum age no list ever counts as old, so only an account without any list is
  // asked.
  await moved.refreshCatalogs(Number.POSITIVE_INFINITY);
  assert(moved.availableModels().length > 0, 'an account that was never listed is');
});
