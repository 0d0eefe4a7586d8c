/*
 * Checks the page's API against a host held in memory, which echoes requests and lets a test push
 * payloads to the listeners of a channel. The first test covers how names and arguments reach
 * their channels and how a subscription ends. The second covers the order of events and a listener
 * that throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ZwEvent } from '../shared/records/event.ts';
import { createApi } from './createApi.ts';

/** The page's way to a program that answers each request with what it was asked. */
function pageApi() {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const api = createApi({
    request: async (...asked) => asked,
    listen: (channel, listener) => {
      // The set is shared by all listeners of a channel, and the function returned takes out only
      // its own.
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      return () => heard.delete(listener);
    },
    pathOf: async (file) => ('path' in file && typeof file.path === 'string' ? file.path : null),
  });
  const push = (channel: string, payload: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener(payload);
  };
  return { api, push };
}

test('each method sends its channel with its arguments, and each subscription hears one push', async () => {
  const { api, push } = pageApi();
  assert.deepEqual(await api.cards.minimize('card-1', true), ['amx:cards:minimize', ['card-1', true]]);
  assert.deepEqual(await api.models.slots.get(), ['amx:models:slots:get', []]);
  assert.deepEqual(await api.files.placeOf({ path: '/a' }), ['amx:files:place', ['/a']]);
  // A file without a path still makes a request, with null in place of the path.
  assert.deepEqual(await api.files.placeOf({}), ['amx:files:place', [null]]);
  const heard: unknown[] = [];
  const end = api.keyboard.onCommand((payload) => heard.push(payload));
  push('amx:keyboard:command', { command: 'cards.next' });
  end();
  // Pushed after the end, so heard must still hold just the first command.
  push('amx:keyboard:command', { command: 'cards.next' });
  assert.deepEqual(heard, [{ command: 'cards.next' }]);
  assert(Object.isFrozen(api) && Object.isFrozen(api.cards) && Object.isFrozen(api.models.slots));
});

test('events come one by one and in order, and one that a listener can not take stops no other', async (t) => {
  const { api, push } = pageApi();
  const event = (text: string): ZwEvent => ({ type: 'assistant_delta', taskId: 'task-1', text });
  // The error is thrown again in a microtask. Replacing queueMicrotask catches that callback,
  // which would otherwise bring down the test as an uncaught error.
  const late = t.mock.method(globalThis, 'queueMicrotask', () => {});
  const heard: ZwEvent[] = [];
  const end = api.on((one) => {
    heard.push(one);
    // Thrown at 'b', in the middle of the batch, so 'c' and 'd' show that hearing goes on.
    if (heard.length === 2) throw new Error('no');
  });
  push('amx:events', [event('a'), event('b'), event('c')]);
  push('amx:event', event('d'));
  assert.deepEqual(heard, [event('a'), event('b'), event('c'), event('d')]);
  // Runs the caught callback by hand. If none was queued, the empty function throws nothing and
  // the assertion fails.
  assert.throws(
    late.mock.calls[0]?.arguments[0] ?? (() => {}),
    /^Error: no$/,
    'the error surfaces afterwards',
  );
  end();
  // Both channels are tried, since one subscription listens on the two of them.
  push('amx:events', [event('e')]);
  push('amx:event', event('f'));
  assert.equal(heard.length, 4);
});
