/*
 * Checks how long a lane waits, with one hand-moved clock shared by the lane and its in-memory
 * inbox.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInMemoryDatabase } from '../storage/database.ts';
import { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { SteerwrightLane, WAKE_COALESCE_MS } from './lane.ts';

test('a wake waits for others as long as the window says, also after the clock was set back', () => {
  let now = 10_000_000;
  const clock = () => now;
  const inbox = new InboxStore(openInMemoryDatabase(), clock);
  const lane = new SteerwrightLane(inbox, clock);
  assert.equal(lane.waitMs(), undefined);
  inbox.enqueueNews(STEERWRIGHT_RECIPIENT, '[zw-op] the tide turns', 'agent');
  now += 1_000;
  assert.equal(lane.waitMs(), WAKE_COALESCE_MS - 1_000);
  // The clock now stands at 6,401,000 and the row at 10,000,000, so the plain remainder would be
  // 3,602,000 ms; it is cut to the window of 3,000.
  now -= 3_600_000;
  assert.equal(lane.waitMs(), WAKE_COALESCE_MS);
  now += 7_200_000;
  assert.equal(lane.waitMs(), 0);
});
