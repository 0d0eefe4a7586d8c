/*
 * Runs one scenario on an in-memory database with a clock that stands still. The steps build on
 * each other: later ones count on the values, and on the notices in `told`, that earlier ones
 * left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PERSONAL_STORE_MAX_BYTES, PERSONAL_STORE_VALUE_MAX_BYTES } from '../../shared/panels/panelStore.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { PersonalStore } from './personalStore.ts';
import { sliceOfStore, storeOf } from './storeSlices.ts';

test('a panel keeps values up to its cap, and a refused write changes nothing', () => {
  const caps: Readonly<Record<string, number>> = { small: 64 };
  const store = new PersonalStore({ db: openInMemoryDatabase(), now: () => 1, capOf: (id) => caps[id] });
  const told: string[] = [];
  store.subscribe((panel, key) => told.push(`${panel} ${key}`));
  // "é" takes two bytes, so with its quotes this value has 42. The 32 bytes of "b" would make 74,
  // past the cap of 64.
  store.set('small', 'a', 'é'.repeat(20));
  assert.throws(() => store.set('small', 'b', 'x'.repeat(30)), {
    name: 'PersonalStoreError',
    message: 'writing "b" would take the store past 64 bytes',
  });
  // The 42 bytes being replaced don't count, so 62 fit.
  store.set('small', 'a', 'x'.repeat(60));
  assert.throws(() => store.set('clock', 'a', 'x'.repeat(PERSONAL_STORE_VALUE_MAX_BYTES)), /one may have/);
  // Two less for the quotes of the JSON text: each value is exactly as large as one may be, and
  // four leave no room for the single byte of `1`.
  const large = 'x'.repeat(PERSONAL_STORE_VALUE_MAX_BYTES - 2);
  for (const key of ['a', 'b', 'c', 'd']) store.set('clock', key, large);
  assert.throws(() => store.set('clock', 'e', 1), new RegExp(`past ${PERSONAL_STORE_MAX_BYTES} bytes$`));
  store.delete('clock', 'a');
  // The second delete finds nothing and must tell nobody, so "clock a" follows "clock d" just
  // once.
  store.delete('clock', 'a');
  assert.deepEqual([store.get('clock', 'a'), store.get('clock', 'e')], [undefined, undefined]);
  assert.deepEqual(told.slice(-2), ['clock d', 'clock a']);

  const draft = { extensionId: 'small', draft: true } as const;
  store.set(storeOf(draft), 'a', { tried: true });
  assert.deepEqual(store.get(storeOf(draft), 'a'), { tried: true });
  assert.deepEqual(store.get('small', 'a'), 'x'.repeat(60));
  assert.deepEqual(sliceOfStore(told.at(-1)?.split(' ')[0] ?? ''), draft);
  store.empty('clock');
  assert.deepEqual([store.get('clock', 'b'), store.get('small', 'a') !== undefined], [undefined, true]);
});
