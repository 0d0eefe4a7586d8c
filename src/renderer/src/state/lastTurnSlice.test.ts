/*
 * Drives the older round's reading time through a whole shell store on a mocked clock. The calls
 * build on one another: the first round goes from shown to fading to hidden, and the second begins
 * while the strip is still rested on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { standInHome } from '../../../../test/standins/standInHome.ts';
import { READING_MS } from './lastTurnSlice.ts';
import { createShellStore } from './shellStore.ts';

const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };

test('the older round fades once it has had its reading time, which stands still while the strip is read', (t) => {
  // Mocked before the store is made, because createShellStore takes Date.now at that moment.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const store = createShellStore({ api: standInHome({}).api, keySystem: 'ctrl', storage });
  const { readOlderRound, restOnStrip, hideOlderRound } = store.getState();
  const fade = () => store.getState().olderRound?.fade;
  const pass = (ms: number) => t.mock.timers.tick(ms);

  readOlderRound('one');
  pass(READING_MS - 1);
  readOlderRound('one');
  assert.equal(fade(), 'shown', 'drawing it again starts no new time');
  // 14,999 of the 15,000 ms are used up, so resting keeps 1 ms, which the later pass(1) spends.
  restOnStrip(true);
  pass(READING_MS);
  assert.equal(fade(), 'shown');
  restOnStrip(false);
  pass(1);
  assert.equal(fade(), 'fading');
  hideOlderRound();
  assert.equal(fade(), 'hidden');

  restOnStrip(true);
  readOlderRound('two');
  pass(READING_MS);
  assert.equal(fade(), 'shown');
  restOnStrip(false);
  pass(READING_MS);
  assert.equal(fade(), 'fading');
  readOlderRound(null);
  assert.equal(store.getState().olderRound, null);
});
