/*
 * Asks for the feed from inside an event listener, so the answer shows whether the line was
 * already recorded when that listener ran; a question asked after the broadcast would pass in
 * either order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testCore } from '../../../test/standins/testCore.ts';

test('the feed holds the line of an event by the time a window hears of it', async (t) => {
  const core = await testCore(t);
  const asked: Promise<readonly { readonly text: string }[]>[] = [];
  core.events.subscribe((...[channel]) => {
    if (channel === 'amx:event') asked.push(core.dispatch('amx:feed:recent', []));
  });
  core.services.broadcastEvent({ type: 'steerwright_note', text: 'Automation paused' });
  const feed = await asked[0];
  assert.deepEqual(
    feed?.map(({ text }) => text),
    ['Automation paused'],
  );
});
