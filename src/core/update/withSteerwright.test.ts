/*
 * Writes what the crew and the wrapped `save` do into one list, so that a single comparison at the
 * end proves their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { Listeners } from '../common/listeners.ts';
import { NO_CREW } from './crewWork.ts';
import { withSteerwright } from './withSteerwright.ts';

test('an answer of the steerwright that is on its way is waited for, unless the update is put off', async () => {
  const ends = new Listeners<[]>();
  const did: string[] = [];
  const crew = { ...NO_CREW, release: () => did.push('release') };
  const saving = (isBusy: boolean, signal = new AbortController().signal) => {
    const saved = withSteerwright(crew, { isBusy: () => isBusy }, ends).save(signal, () => did.push('waits'));
    return saved.then((outcome) => did.push(outcome));
  };
  await saving(false);
  const waited = saving(true);
  // Lets `save` get as far as subscribing. Told any earlier, the end of the turn would reach no
  // listener and `waited` would never settle.
  await setImmediate();
  did.push('ends');
  ends.tell();
  await waited;
  const later = new AbortController();
  const putOff = saving(true, later.signal);
  // Comes before `save` has added its abort listener, so only its check of `signal.aborted` can
  // notice this.
  later.abort();
  await putOff;
  assert.deepEqual(did, ['saved', 'waits', 'ends', 'saved', 'waits', 'release', 'withdrawn']);
});
