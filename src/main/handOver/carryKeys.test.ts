/*
 * Runs carryKeys over keyrings held in memory and checks what each holds afterwards: an absent
 * slot is filled, a taken one keeps its value, and the source loses nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CustodySlot, SecretCustody } from '../../core/host.ts';
import { carryKeys } from './carryKeys.ts';

function keyring(held: Partial<Record<CustodySlot, string>>) {
  const items = new Map(Object.entries(held));
  const custody: SecretCustody = {
    read: async (slot) => {
      const value = items.get(slot);
      // A fresh buffer on each read, so the zeroes that carryKeys writes over the bytes don't
      // reach the stored item.
      return value === undefined ? { kind: 'absent' } : { kind: 'value', bytes: Buffer.from(value) };
    },
    write: async (slot, bytes) => {
      items.set(slot, Buffer.from(bytes).toString());
      return 'stored';
    },
  };
  return { items, custody };
}

test('the key of moved secrets is found under the new folder’s name, and replaces none', async () => {
  const older = keyring({ root: 'key', 'authority-head': 'decided' });
  const [own, lock] = [keyring({ 'authority-head': 'own' }), keyring({})];
  // Both sides share one empty lock keyring, whose size must stay 0.
  await carryKeys(
    (store) => (store === 'secrets' ? older.custody : lock.custody),
    (store) => (store === 'secrets' ? own.custody : lock.custody),
  );
  assert.deepEqual(Object.fromEntries(own.items), { root: 'key', 'authority-head': 'own' });
  assert.deepEqual([older.items.get('root'), lock.items.size], ['key', 0]);
});
