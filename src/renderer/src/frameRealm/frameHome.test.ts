/*
 * Drives a FrameController as a document would, with a fake home behind it, and checks which
 * reads, store requests, fetches and actions get through. The helper records what the controller
 * posts, which listeners are still attached and what reaches the store. A test says ready first,
 * then sends requests through ask, which waits a turn and looks up the matching response. Order
 * matters within a test, because subscriptions and posted messages pile up in one frame.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  PERSONAL_STORE_VALUE_MAX_BYTES,
  type PersonalStoreChange,
  type PersonalStoreRequest,
} from '../../../shared/panels/panelStore.ts';
import { type ReadListener, ReadSubscriptionError } from '../../../shared/reads/readSource.ts';
import { FrameController, type FrameMountSpec } from './frameController.ts';
import { FRAME_MAX_SUBSCRIPTIONS, type FrameHome } from './frameHome.ts';
import type { WindowMessage } from './messages.ts';

/**
 * An immediate runs after the promise callbacks that are already queued, so an answer that waits
 * on resolved promises alone has been posted by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

function panelFrame(spec: FrameMountSpec) {
  const posted: WindowMessage[] = [];
  const held = new Set<ReadListener>();
  const stored: PersonalStoreRequest[] = [];
  const changes = new Set<(change: PersonalStoreChange) => void>();
  const home: FrameHome = {
    reads: {
      subscribe(name, _args, listener) {
        // Throws before the listener is added, so a refused read leaves nothing in held.
        if (name === 'gone') throw new ReadSubscriptionError('read_unknown', 'no read named "gone"');
        held.add(listener);
        return () => held.delete(listener);
      },
    },
    store: {
      async request(request) {
        stored.push(request);
        if (request.key === 'full') throw new Error('past 64 bytes');
        return { value: 7 };
      },
      onChange(listener) {
        changes.add(listener);
        return () => changes.delete(listener);
      },
    },
    fetch: async () => ({ ok: false, error: { code: 'capability_not_granted', message: 'no' } }),
  };
  const controller = new FrameController(() => spec, { post: (message) => posted.push(message), home });
  const say = (type: string, fields: object = {}, document = 'd1') =>
    controller.receive({ zw: 2, type, document, ...fields });
  let id = 0;
  /** The answer to one request: its result, or the code of its refusal. */
  const ask = async (request: object) => {
    // A fresh number for each request keeps find from picking up the answer to an earlier one.
    id += 1;
    say('request', { id, ...request });
    await settled();
    const answer = posted.find((message) => message.type === 'response' && message.id === id);
    assert.ok(answer?.type === 'response');
    return answer.ok ? answer.result : answer.error.code;
  };
  return { controller, posted, held, stored, changes, say, ask };
}

test('a document holds the reads that it was granted, and none outlives it', async () => {
  const { controller, posted, held, say, ask } = panelFrame({ reads: ['tasks.board', 'gone'] });
  say('ready');
  assert.equal(await ask({ verb: 'subscribe', sub: 1, read: 'tasks.board' }), undefined);
  assert.equal(await ask({ verb: 'subscribe', sub: 2, read: 'feed.recent' }), 'read_not_declared');
  assert.equal(await ask({ verb: 'subscribe', sub: 2, read: 'gone' }), 'read_unknown');
  // Only the read under sub 1 got this far: feed.recent was refused before the home was asked, and
  // gone threw.
  const [reader] = held;
  const rows = [{ id: 'a' }, { id: 'b' }];
  reader?.onValue(rows);
  reader?.onValue([...rows, { id: 'c' }]);
  reader?.onError({ code: 'read_failed', message: 'away' });
  // The first value goes whole. The second starts with the same two rows, so only c travels, and
  // the indices 0, 1, -1 stand for old row 0, old row 1 and the new row.
  assert.deepEqual(posted.slice(-3), [
    { zw: 2, type: 'value', sub: 1, value: rows },
    { zw: 2, type: 'value', sub: 1, value: [{ id: 'c' }], reuse: [{ key: null, indices: [0, 1, -1] }] },
    { zw: 2, type: 'read-failed', sub: 1, error: { code: 'read_failed', message: 'away' } },
  ]);
  // Sub 1 is held and sub 2 is still free after its two refusals, so subs 2 to 32 fill the
  // remaining 31 places and sub 99 finds none.
  for (let sub = 2; sub <= FRAME_MAX_SUBSCRIPTIONS; sub += 1) {
    assert.equal(await ask({ verb: 'subscribe', sub, read: 'tasks.board' }), undefined);
  }
  assert.equal(await ask({ verb: 'subscribe', sub: 99, read: 'tasks.board' }), 'too_many_subscriptions');
  await ask({ verb: 'unsubscribe', sub: 2 });
  assert.equal(held.size, FRAME_MAX_SUBSCRIPTIONS - 1);
  // The new document never unsubscribes anything, yet the 31 reads left over from d1 must end.
  say('ready', {}, 'd2');
  assert.deepEqual([controller.subscriptionCount, held.size], [0, 0]);
});

test('a document asks its own store alone, and hears of its own keys', async () => {
  const { controller, posted, stored, changes, say, ask } = panelFrame({ store: { extensionId: 'clock' } });
  say('ready');
  const mine = { op: 'get', key: 'size' };
  assert.equal(await ask({ verb: 'store', ask: { ...mine, extensionId: 'notes', draft: true } }), 7);
  // The request named notes and a draft; what arrives names clock and has no draft, because the
  // grant decides both.
  assert.deepEqual(stored, [{ ...mine, extensionId: 'clock' }]);
  assert.equal(await ask({ verb: 'store', ask: { op: 'set', key: 'full', value: 1 } }), 'store_failed');
  assert.equal(await ask({ verb: 'store', ask: { op: 'drop' } }), 'bad_request');
  const before = posted.length;
  // Only the third change is passed on: the first belongs to another extension, and the second to
  // a draft while the grant has none.
  for (const change of changes) {
    change({ extensionId: 'notes', key: 'size' });
    change({ extensionId: 'clock', draft: true, key: 'size' });
    change({ extensionId: 'clock', key: 'size' });
  }
  assert.deepEqual(posted.slice(before), [{ zw: 2, type: 'store', key: 'size' }]);
  controller.dispose();
  assert.equal(changes.size, 0);
  const other = panelFrame({ actions: ['server.call', 'draw'] });
  other.say('ready');
  assert.equal(await other.ask({ verb: 'store', ask: mine }), 'capability_not_granted');
  assert.equal(
    await other.ask({ verb: 'fetch', alias: 'a', request: { path: '/' } }),
    'capability_not_granted',
  );
  const headers = { AUTHORIZATION: 'x' };
  // Without a plugin id a fetch gets capability_not_granted, so bad_request here shows that the
  // header is refused before the grant is looked at.
  assert.equal(
    await other.ask({ verb: 'fetch', alias: 'a', request: { path: '/', headers } }),
    'bad_request',
  );
  const large = 'x'.repeat(5_000);
  // The size limit depends on the action: 5,000 characters are too many for draw but pass for
  // server.call, which refuses only the far larger value below.
  assert.equal(await other.ask({ verb: 'action', action: 'draw', value: large }), 'value_too_large');
  assert.equal(await other.ask({ verb: 'action', action: 'server.call', value: large }), undefined);
  const huge = 'x'.repeat(PERSONAL_STORE_VALUE_MAX_BYTES);
  assert.equal(await other.ask({ verb: 'action', action: 'server.call', value: huge }), 'value_too_large');
});
