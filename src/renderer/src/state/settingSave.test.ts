/*
 * Checks the order and the outcome of one setting's reads and writes, with promises that each test
 * settles by hand. Every state shown is collected, and the assertions look at the newest one.
 * Between them the tests cover a refused write, a failed read after it, queued writes, and reads
 * that come back too late.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SettingSave, type SettingSaveState } from './settingSave.ts';

/** A setting whose reads and writes the test answers one by one. */
function setting<Value>(read: () => Promise<Value>, recoveryHint?: () => string) {
  const states: SettingSaveState<Value>[] = [];
  const save = new SettingSave<Value>({
    read,
    show: (state) => states.push(state),
    ...(recoveryHint && { recoveryHint }),
  });
  return { save, last: () => states.at(-1) };
}

test('a refused write shows what is saved with its own words, until the next one holds', async () => {
  const { save, last } = setting(async () => false);
  // The refusal leads to a read, which gives the value false, while the error keeps the words of
  // the write.
  assert.equal(
    await save.save(() => Promise.reject(new Error('Could not save notifications: Locked.'))),
    false,
  );
  const refused = { value: false, error: 'Could not save notifications: Locked.', saving: false };
  assert.deepEqual(last(), refused);
  await save.refresh();
  assert.deepEqual(last(), refused, 'a later read keeps the words of the refusal');
  const write = Promise.withResolvers<boolean>();
  const saved = save.save(() => write.promise);
  // A write starts in a then callback, even with an empty queue, so the saving state shows only
  // after one microtask.
  await Promise.resolve();
  assert.deepEqual(last(), { value: false, error: null, saving: true });
  write.resolve(true);
  assert.equal(await saved, true);
  assert.deepEqual(last(), { value: true, error: null, saving: false });
});

test('a value that can not be read again keeps the last one, and says what to do', async () => {
  const offline = () => Promise.reject(new Error('Offline.'));
  const locked = () => Promise.reject<boolean>(new Error('Locked.'));
  const cases = [
    [undefined, 'Locked. Could not reload the saved value. Close and reopen Settings to try again.'],
    [() => 'Try OK again.', 'Locked. Could not reload the saved value. Try OK again.'],
  ] as const;
  for (const [hint, error] of cases) {
    const { save, last } = setting<boolean>(offline, hint);
    // Gives the setting a value without a read, as every read here fails; the failed recovery must
    // leave this true in place.
    save.apply(true);
    await save.save(locked);
    assert.deepEqual(last(), { value: true, error, saving: false });
  }
});

test('writes wait for each other and for the read after a refusal', async () => {
  const steps: string[] = [];
  const { save, last } = setting(async () => {
    steps.push('read');
    return 1;
  });
  const first = save.save(async () => {
    steps.push('first');
    throw new Error('No.');
  });
  const second = save.save(async () => {
    steps.push('second');
    return 2;
  });
  // Two writes are waiting, so this refresh returns without reading. That is why the steps hold a
  // single read, the one that follows the refusal.
  await save.refresh();
  assert.deepEqual(await Promise.all([first, second]), [false, true]);
  assert.deepEqual(steps, ['first', 'read', 'second']);
  assert.deepEqual(last(), { value: 2, error: null, saving: false });
});

test('a read that something newer overtook is dropped, and a failed one keeps its own text to itself', async () => {
  const reads = [Promise.withResolvers<number>(), Promise.withResolvers<number>()];
  let asked = 0;
  const { save, last } = setting(() => reads[asked++]?.promise ?? Promise.reject(new Error('GET failed')));
  // This read is still open when the save settles 7, which overtakes it, so its late answer 3 is
  // dropped.
  const slow = save.refresh();
  await save.save(async () => 7);
  reads[0]?.resolve(3);
  await slow;
  assert.equal(last()?.value, 7);
  // Rejected before it is asked for, which is harmless: refresh runs up to its read in the same
  // turn and so handles the rejection in time.
  reads[1]?.reject(new Error('GET failed'));
  await save.refresh();
  assert.equal(last()?.error, 'Could not load this setting. Please try again.');
  // The third read has no prepared promise and rejects through the fallback. Passing true hands
  // that error to the caller instead of showing it.
  await assert.rejects(save.refresh(true), { message: 'GET failed' });
  save.apply(5);
  assert.deepEqual(last(), { value: 5, error: null, saving: false });
});

test('of two reads that overlap the later one counts, whichever is answered first', async () => {
  const reads = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  const left = [...reads];
  const { save, last } = setting(() => left.shift()?.promise ?? Promise.reject(new Error('no more')));
  const refreshed = [save.refresh(), save.refresh()];
  // The later read is answered first, so the earlier one is already stale when it brings "signed
  // in".
  reads[1]?.resolve('signed out');
  await refreshed[1];
  reads[0]?.resolve('signed in');
  await refreshed[0];
  assert.equal(last()?.value, 'signed out');
});
