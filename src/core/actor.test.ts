/*
 * Checks that a request's asker survives an await within its work, and is gone for a promise left
 * running once that work settles.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asActor, askedFromAView, type CoreActor } from './actor.ts';

const VIEW: CoreActor = { kind: 'captain', view: 'phone-1' };

test('a request knows who asked until it is done, and what it leaves running no longer does', async () => {
  const { promise: later, resolve: goOn } = Promise.withResolvers<void>();
  const left: Promise<boolean>[] = [];
  await asActor(VIEW, async () => {
    // Held back until `goOn`, this reads the actor only after the scope was cleared.
    left.push(later.then(askedFromAView));
    await new Promise(setImmediate);
    assert(askedFromAView());
  });
  goOn();
  assert.deepEqual(await Promise.all(left), [false]);
  assert.equal(askedFromAView(), false);
});
