/*
 * Checks that a listener's error stops neither the teller nor the next listener, and is thrown
 * later from a microtask.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SessionListeners } from './sessionListeners.ts';

test('a listener that throws stops no other one, and its error still shows', (t) => {
  const later: (() => void)[] = [];
  // Holds the callbacks back, since an error thrown in a real microtask would be uncaught.
  t.mock.method(globalThis, 'queueMicrotask', (run: () => void) => later.push(run));
  const listeners = new SessionListeners();
  const heard: string[] = [];
  listeners.subscribe(() => {
    throw new Error('No.');
  });
  const stop = listeners.subscribe(({ type }) => heard.push(type));
  listeners.tell({ type: 'request_started' });
  stop();
  listeners.tell({ type: 'turn_closed' });
  assert.deepEqual(heard, ['request_started']);
  assert.throws(() => later[0]?.(), /No\./);
});
