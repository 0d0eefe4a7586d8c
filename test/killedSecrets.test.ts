/*
 * Copies an app's folder and its store at moments when a kill could strike, starts another app on
 * each copy and checks what that one finds. No process is really killed: `killed` takes the copy
 * at once and returns a function that starts it later, while the first home carries on. The first
 * test takes its copies from inside the store's writes, around a decision and around a recovery.
 * The second takes one while a program runs and one after a save, with the file of open asks put
 * back as it was before the answer.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CustodySlot, SecretRecoveryFiles } from '../src/core/host.ts';
import { AskedPerson, SecretStore } from './standins/secretStore.ts';
import { type Home, press, savedSecret, startHome } from './standins/secretsHome.ts';
import { testFolder } from './standins/testCore.ts';
import { until } from './standins/until.ts';

/** Hears of each write right before and right after the system's store takes it. */
class WatchedStore extends SecretStore {
  /**
   * Called without being awaited, so a listener must do its work synchronously to catch the
   * moment. While it is undefined, writes pass unnoticed.
   */
  onWrite: ((when: 'before' | 'after') => void) | undefined;

  override async write(slot: CustodySlot, bytes: Uint8Array) {
    this.onWrite?.('before');
    const answer = await super.write(slot, bytes);
    this.onWrite?.('after');
    return answer;
  }
}

/** What a kill at this moment leaves on the disk and in the store; answers what starts the app on it. */
function killed(t: TestContext, { folder, store }: Home): () => Promise<Home> {
  // Each call gets a folder of its own, and the copying is synchronous, so nothing else in this
  // process can run between the copy of the folder and that of the store.
  const left = join(testFolder(t), 'left');
  cpSync(folder, left, { recursive: true });
  const kept = { store: new SecretStore(), person: new AskedPerson(), folder: left };
  // The bytes are copied too, since an array shared with the live store could still change before
  // the copy is started.
  for (const [slot, bytes] of store.items) kept.store.items.set(slot, Uint8Array.from(bytes));
  return () => startHome(t, {}, kept);
}

const viewOf = ({ core }: Home) => core.dispatch('amx:secrets:view', []);
const toldOf = ({ core }: Home, what: string) =>
  core.services.inbox.allFor('T1').filter((row) => JSON.stringify(row).includes(what));

test('a kill around each write to the keyring leaves what was before or what is after', async (t) => {
  let saved: Awaited<ReturnType<SecretRecoveryFiles['read']>>;
  const secretRecoveryFiles: SecretRecoveryFiles = {
    save: async (archive, key) => {
      // Copies again, so the backup does not depend on what the caller does with its arrays
      // afterwards.
      saved = { archive: Uint8Array.from(archive), key: Uint8Array.from(key) };
      return 'saved';
    },
    read: async () => saved,
  };
  const store = new WatchedStore();
  const home = await startHome(
    t,
    { secretRecoveryFiles },
    { store, person: new AskedPerson(), folder: testFolder(t) },
  );
  const left = new Map<string, () => Promise<Home>>();
  const watch = (name: string) => {
    // Keeps the first copy under each name, such as "decision before". Later writes in the same
    // phase leave it alone.
    store.onWrite = (when) => {
      // The values of a restored home are noted by a write of their own.
      if (!left.has(`${name} ${when}`)) left.set(`${name} ${when}`, killed(t, home));
    };
  };
  const { ref } = await savedSecret(home);
  await home.core.dispatch('amx:secrets:action', [{ kind: 'backup-recovery' }]);
  // Saved after the backup on purpose: the recovery must lose this entry, which tells its outcome
  // from the state before it.
  await savedSecret(home, 'Newer');
  const use = { id: 'a', reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder };
  const { request } = await home.core.services.secretsFor('T1').inject(use);
  watch('decision');
  await press(home, 'card-secrets-use-', /Always/);
  const { owner } = home.core.services.secrets;
  // The decision has to be settled before the name changes, or a late write of it would be filed
  // under "recovery".
  await until(() => owner.current?.requests.settled(request));
  watch('recovery');
  await home.core.dispatch('amx:secrets:action', [{ kind: 'restore-recovery' }]);
  store.onWrite = undefined;

  const found = new Map<string, readonly [string, number, number]>();
  for (const [name, start] of left) {
    const again = await start();
    const { availability, entries, rules } = await viewOf(again);
    found.set(name, [availability, entries.length, rules.length]);
    if (name.startsWith('decision')) {
      // The use was on its way, and ran nowhere.
      assert.equal((await again.core.services.secretsFor('T1').inject(use)).state, 'invalidated');
      assert.equal(toldOf(again, 'secret-use-ended').length, 1);
    }
    await again.core.dispose();
  }
  // Each row holds availability, entries and rules. The decision adds its rule, from 0 to 1. The
  // recovery goes back to the backup, which was made with one secret and no rule, so 2 and 1
  // become 1 and 0.
  assert.deepEqual(Object.fromEntries(found), {
    'decision before': ['available', 2, 0],
    'decision after': ['available', 2, 1],
    'recovery before': ['available', 2, 1],
    'recovery after': ['available', 1, 0],
  });
});

test('a kill while a program runs or a secret is saved runs and saves nothing again', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  // Adds a line to `ran` for each run, then waits for the file `go`. The test can thus take its
  // copy while the program surely runs, and count the runs afterwards.
  const script = '#!/bin/sh\necho ran >> ran\nwhile [ ! -e go ]; do sleep 0.05; done\n';
  writeFileSync(join(home.folder, 'slow.sh'), script, { mode: 0o700 });
  const use = { id: 'slow', reason: 'x', env: { TOKEN: ref }, argv: ['./slow.sh'], cwd: home.folder };
  const command = home.core.services.secretsFor('T1');
  await command.inject(use);
  await press(home, 'card-secrets-use-', /Allow once/);
  await until(() => existsSync(join(home.folder, 'ran')));
  const running = killed(t, home);

  const ask = { id: 'key', reason: 'x', secrets: [{ name: 'API key' }] };
  await command.askToKeep(ask);
  // Read while the ask is still open, to be put back below once the answer has been dealt with.
  const asks = readFileSync(join(home.folder, 'secrets/secret-asks.json'));
  const card = await until(() =>
    home.core.services.cards.snapshot().find(({ id }) => id.startsWith('card-secrets-ask-')),
  );
  const pass = card.actions.find((one) => one.default)?.id ?? '';
  await home.core.dispatch('amx:secrets:keep', [{ pass, values: [{ field: 's1', value: 'x' }] }]);
  // Lets the script leave its loop. The copy in `running` was taken before this and still shows
  // the program as under way.
  writeFileSync(join(home.folder, 'go'), '');
  await home.core.dispose();

  const afterRun = await running();
  assert.deepEqual((await viewOf(afterRun)).history[0]?.state, 'unknown');
  assert.equal((await afterRun.core.services.secretsFor('T1').inject(use)).state, 'unknown');
  // The use names the first home's folder as its `cwd`, so a second run by the copy would have
  // added its line to this very file.
  assert.equal(readFileSync(join(home.folder, 'ran'), 'utf8'), 'ran\n');
  assert.equal(toldOf(afterRun, 'secret-use-ended').length, 1);

  // The value was sealed, and the ask still written down.
  mkdirSync(join(home.folder, 'secrets'), { recursive: true });
  // Makes the state of a kill between two steps: the secret is already stored, but the file still
  // lists its ask as open.
  writeFileSync(join(home.folder, 'secrets/secret-asks.json'), asks);
  const afterSave = await killed(t, home)();
  // The new app has to see by itself that the ask was met, and leave no card up for it.
  await until(() => afterSave.core.services.cards.snapshot().length === 0);
  const entry = (await viewOf(afterSave)).entries.find(({ label }) => label === 'API key');
  assert.equal(entry?.version, 1);
  assert.equal(toldOf(afterSave, 'secret-ask-ended').length, 1);
});
