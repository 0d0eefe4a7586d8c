/*
 * Drives the update checker with a clock set by hand and a reader that can be made to fail.
 * Counting the reads shows when a question leads to a new look and when the last one still serves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_CREW } from './crewWork.ts';
import { createUpdateChecker, UPDATE_LOOK_MS } from './updateChecker.ts';

test('a look that nobody answered keeps what was found, and is made again after a while', async () => {
  const state = { now: 0, looks: 0, isReached: true };
  const checker = createUpdateChecker({
    way: {
      currentVersion: '0.1.30',
      channelChoice: false,
      read: async () => {
        state.looks += 1;
        if (!state.isReached) throw new Error('no network');
        return { latestVersion: '0.1.31', updateAvailable: true };
      },
    },
    channel: () => 'stable',
    saveChannel: () => {},
    crew: NO_CREW,
    end: () => {},
    openPage: async () => {},
    now: () => state.now,
  });
  // Both questions find no earlier try, but share one look through `singleFlight`, so `looks` is 1
  // here.
  await Promise.all([checker.getStatus(), checker.getStatus()]);
  state.isReached = false;
  const { phase, latestVersion, updateAvailable, checkedAt } = await checker.checkNow();
  assert.deepEqual([phase, latestVersion, updateAvailable, checkedAt], ['error', '0.1.31', true, 0]);
  // The failed look counts as a try made at 0, and the age must exceed the limit, so even exactly
  // `UPDATE_LOOK_MS` starts nothing.
  for (const now of [1, UPDATE_LOOK_MS]) {
    state.now = now;
    await checker.getStatus();
  }
  assert.equal(state.looks, 2);
  state.now += 1;
  await checker.getStatus();
  await checker.getStatus();
  assert.equal(state.looks, 3);
  await assert.rejects(checker.setChannel('alpha'), /does not support/);
});
