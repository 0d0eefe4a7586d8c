/*
 * Checks who may use a login folder at the same moment, with leases standing for clients and
 * promises the test resolves itself standing for tasks. Stores live in a map keyed by the resolved
 * folder and outlast a test, so each test takes a folder name of its own. Nothing touches a disk
 * or starts a process; order is seen from what the callbacks record between turns of the event
 * loop.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import {
  acquireSessionLease,
  hasActiveSession,
  runExclusiveStoreTask,
  STORE_TASK_LIMIT_MS,
  tryExclusiveStoreTask,
} from './storeLease.ts';

/**
 * An immediate fires after the pending promise callbacks have run, so whatever isn't held back by
 * an open promise has got as far as it can.
 */
const settle = () => new Promise(setImmediate);

/** Runs a task that ends when the test says so. */
function heldTask(store: string, order: string[] = [], name = 'task') {
  const end = Promise.withResolvers<void>();
  const done = runExclusiveStoreTask(store, async () => {
    order.push(name);
    await end.promise;
  });
  return { done, end: end.resolve };
}

test('clients run side by side, wait for every store task, and tasks run one at a time', async () => {
  const store = '/stores/order';
  const first = await acquireSessionLease(store, { owner: 'T-1' });
  const order: string[] = [];
  const signIn = heldTask(store, order, 'sign-in');
  const renewal = heldTask(store, order, 'renewal');
  const second = acquireSessionLease(store, { owner: 'T-2' }).then((release) => {
    order.push('client');
    return release;
  });
  await settle();
  assert.deepEqual(order, ['sign-in'], 'a task that only looks runs beside the clients');
  // The try refuses at once instead of queueing; queued, it would wait for the held sign-in and
  // this line would never end.
  assert.equal((await tryExclusiveStoreTask(store, async () => 'read')).ran, false);
  signIn.end();
  await settle();
  renewal.end();
  const release = await second;
  assert.deepEqual(order, ['sign-in', 'renewal', 'client']);
  first();
  // The second call finds the client already gone from the set and does nothing, so the lease of
  // T-2 still counts.
  first();
  assert.equal(hasActiveSession(store), true, 'a lease that is released twice is released once');
  assert.equal((await tryExclusiveStoreTask(store, async () => 'read')).ran, false);
  release();
  assert.equal(hasActiveSession(store), false);
  assert.deepEqual(await tryExclusiveStoreTask(store, async () => 'read'), { ran: true, result: 'read' });
});

test('a failed task hands the store back, and a client that gave up waiting holds nothing', async () => {
  const store = '/stores/given-up';
  const failing = runExclusiveStoreTask(store, async () => {
    // Keeps the store taken for one more turn, so the request below has to wait and is aborted
    // while it does.
    await settle();
    throw new Error('No answer.');
  });
  const turn = new AbortController();
  const abandoned = acquireSessionLease(store, { owner: 'T-1' }, turn.signal);
  turn.abort(new Error('The turn is over.'));
  await assert.rejects(abandoned, /The turn is over/);
  await assert.rejects(failing, /No answer/);
  assert.equal(hasActiveSession(store), false);
  // Would hang if the failed task were still counted as running.
  (await acquireSessionLease(store, { owner: 'T-2' }))();
});

test('a task that rewrites the login waits until the clients it asked have let go, and tells whose', async () => {
  const store = '/stores/rewrite';
  // The callback names the lease it is part of, which works because it is called only later, when
  // a task asks.
  const idle: () => void = await acquireSessionLease(store, { owner: 'T-1', letGo: () => idle() });
  let asked: AbortSignal | undefined;
  const busy = await acquireSessionLease(store, {
    owner: 'T-2',
    letGo: (withdrawn) => {
      asked = withdrawn;
    },
  });
  const waitedFor: (readonly string[])[] = [];
  let rewritten = false;
  const signIn = runExclusiveStoreTask(store, async (held) => {
    await held.withoutClients((owners) => waitedFor.push(owners));
    rewritten = true;
  });
  await settle();
  assert.equal(rewritten, false);
  // Both are told first; T-1 then releases inside its own callback, which tells the shorter list.
  // The last release resolves the wait without telling an empty one.
  assert.deepEqual(waitedFor, [['T-1', 'T-2'], ['T-2']]);
  busy();
  await signIn;
  assert.equal(rewritten, true);
  assert.equal(asked?.aborted, true, 'a client that has not let go yet need not any more');
});

test('a task that had its time is told to stop once a client waits for it, not before', async (t) => {
  // Only `setTimeout` is mocked, before the task sets its limit; `settle` needs the real
  // `setImmediate`.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const store = '/stores/overtime';
  const stopped = mock.fn();
  const end = Promise.withResolvers<void>();
  const signIn = runExclusiveStoreTask(store, async ({ signal }) => {
    signal.addEventListener('abort', () => {
      stopped();
      end.resolve();
    });
    await end.promise;
  });
  await settle();
  t.mock.timers.tick(STORE_TASK_LIMIT_MS);
  assert.equal(stopped.mock.callCount(), 0);
  // The waiting client triggers the abort, whose listener ends the task, and that in turn lets
  // this lease through.
  const release = await acquireSessionLease(store, { owner: 'T-1' });
  assert.equal(stopped.mock.callCount(), 1);
  await signIn;
  release();
});
