import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SecretServiceStandin } from '../../../../test/standins/secretService.ts';
import { secretServiceCustody } from './secretServiceCustody.ts';

const ROOT = Buffer.alloc(32, 7);
const NEXT = Buffer.alloc(32, 8);
const store = 'Ambrovex Secrets';
/**
 * The same attributes that the custody searches by, so items added by hand are found as its own.
 * Another store name makes an item that it must leave alone.
 */
const item = (slot: string, name = store) => ({ 'xdg:schema': 'app.ambrovex.secrets', store: name, slot });

test('each record is one item of the keyring, and nobody else is read, replaced or removed', async (t) => {
  const keyring = await SecretServiceStandin.start(t);
  const custody = secretServiceCustody(store, () => keyring.address);
  const other = keyring.add(item('root', 'Ambrovex Secrets (development)'), 'b3RoZXI=');
  assert.deepEqual(await custody.read('root'), { kind: 'absent' });
  assert.equal(await custody.write('root', ROOT), 'stored');
  assert.equal(await custody.write('authority-head', Buffer.from('{}')), 'stored');
  assert.deepEqual(await custody.read('root'), { kind: 'value', bytes: ROOT });
  // It is replaced where it lies, whatever became of the collection for new ones.
  keyring.collection = { isLocked: true };
  assert.equal(await custody.write('root', NEXT), 'stored');
  assert.deepEqual(await custody.read('root'), { kind: 'value', bytes: NEXT });
  // The foreign item, the root and the authority head: replacing the root added no fourth.
  assert.equal(keyring.items.size, 3);
  assert.deepEqual([await custody.remove?.('root'), await custody.remove?.('root')], ['removed', 'absent']);
  assert.ok(keyring.items.has(other));
  // Two items now claim one slot, and each operation must refuse instead of picking one.
  keyring.add(item('root'), 'YQ==');
  keyring.add(item('root'), 'Yg==');
  assert.deepEqual(
    [await custody.read('root'), await custody.write('root', ROOT), await custody.remove?.('root')],
    [{ kind: 'unavailable' }, 'unavailable', 'unavailable'],
  );
});

test('a locked keyring stays locked until the person is asked, and counts as open only once it is', async (t) => {
  const keyring = await SecretServiceStandin.start(t);
  const custody = secretServiceCustody(store, () => keyring.address);
  keyring.collection = { isLocked: true };
  // No item exists yet, so it is the lock of the collection that stops this write.
  assert.equal(await custody.write('root', ROOT), 'locked');
  keyring.unlocksWhenAsked = false;
  assert.equal(await custody.unlock?.(), false);
  keyring.unlocksWhenAsked = true;
  assert.equal(await custody.unlock?.(), true);
  assert.equal(await custody.write('root', ROOT), 'stored');

  const [[path = '', root] = []] = keyring.items;
  assert.ok(root);
  const head = keyring.add(item('authority-head'), 'e30=', true);
  const foreign = keyring.add(item('root', 'Another'), 'YQ==', true);
  root.isLocked = true;
  keyring.calls.length = 0;
  assert.deepEqual(
    [await custody.read('root'), await custody.write('root', NEXT), await custody.remove?.('root')],
    [{ kind: 'locked' }, 'locked', 'locked'],
  );
  // The search already tells that the item is locked, so no secret is fetched or sent, and nothing
  // is deleted or unlocked.
  assert.deepEqual(new Set(keyring.calls), new Set(['SearchItems']));
  assert.equal(await custody.unlock?.(), true);
  // Both locked items of the store go into one call, so one request covers them. The foreign one
  // is not in it.
  assert.ok(keyring.calls.includes(`Unlock ${path} ${head}`));
  assert.equal(keyring.items.get(foreign)?.isLocked, true);

  // It is locked between the search and what follows.
  keyring.before = { GetSecret: () => (root.isLocked = true) };
  assert.deepEqual(await custody.read('root'), { kind: 'locked' });
  root.isLocked = false;
  keyring.before = { SetSecret: () => (root.isLocked = true) };
  assert.equal(await custody.write('root', NEXT), 'locked');
  root.isLocked = false;
  keyring.before = {};
  // The refused write left the earlier value in place.
  assert.deepEqual(await custody.read('root'), { kind: 'value', bytes: ROOT });
});

test('a lost answer is no refusal, and a computer without a keyring has none', async (t) => {
  const keyring = await SecretServiceStandin.start(t);
  const custody = secretServiceCustody(store, () => keyring.address);
  // The first round creates the item and the second replaces it, so a lost answer is tried on both
  // ways of writing. The read after it shows that the change was made all the same.
  for (const bytes of [ROOT, NEXT]) {
    keyring.losesAnswer = true;
    await assert.rejects(custody.write('root', bytes), /write outcome is unknown/);
    assert.deepEqual(await custody.read('root'), { kind: 'value', bytes });
  }
  keyring.items.clear();
  keyring.collection = undefined;
  assert.deepEqual([await custody.write('root', ROOT), await custody.unlock?.()], ['unavailable', false]);
  // No address, a socket that isn't there and an address that can't be parsed all end the same
  // way, without an exception.
  for (const address of [undefined, 'unix:path=/nowhere/bus', 'nonsense']) {
    const none = secretServiceCustody(store, () => address);
    assert.deepEqual(
      [await none.read('root'), await none.write('root', ROOT), await none.remove?.('root')],
      [{ kind: 'unavailable' }, 'unavailable', 'unavailable'],
    );
  }
});
