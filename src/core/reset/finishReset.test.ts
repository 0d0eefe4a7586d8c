/*
 * Runs finishReset() on folders in a test root, with a clear() that only notes the kinds it is
 * asked for. computer() lays out the data folder, an older copy, a bystander file and a mark in
 * the stage 'asked'; the tests then vary the mark, the lock or the calls in ResetFinish and
 * compare disk, mark and answer. Two of them use DyingDisk to cut a run off one change later each
 * round and let a second run follow, which pins down the order of renames and mark writes.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { DyingDisk } from '../../../test/standins/dyingDisk.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { ResetOutsideKind } from '../../shared/records/reset.ts';
import { removeAll } from '../common/removeWhole.ts';
import { acquireMoveLock } from '../storage/dataFolder/moveLock.ts';
import { finishReset, type ResetFinish, resetLockPath } from './finishReset.ts';
import { askedResetMark, readResetMark, writeResetMark } from './resetMark.ts';

/** A process of that number never runs. */
const GONE = 999_999_999;

/** A data folder with work in it, an older copy of it, and a file of somebody else's beside them. */
function computer(t: TestContext) {
  const root = testFolder(t);
  const [data, older] = [join(root, 'data'), join(root, 'older')];
  for (const folder of [data, older]) {
    mkdirSync(join(folder, 'deep'), { recursive: true });
    writeFileSync(join(folder, 'deep', 'work'), 'work');
  }
  writeFileSync(join(root, 'theirs'), 'theirs');
  const cleared: ResetOutsideKind[] = [];
  const finish: ResetFinish = {
    ...{ pid: process.pid, olderCopies: [older], remove: removeAll, rename },
    clear: async (kind) => {
      cleared.push(kind);
      return true;
    },
  };
  writeResetMark(data, askedResetMark(['password-store', 'app-files']));
  return { root, data, finish, cleared };
}

const busy = Object.assign(new Error('busy'), { code: 'EBUSY' });

test('a confirmed reset takes the folder, its older copy and what lies outside, and nothing else', async (t) => {
  const { root, data, finish, cleared } = computer(t);
  assert.deepEqual(await finishReset(data, finish), { kind: 'done', left: [] });
  // The mark, the lock and the folder put aside would all lie in root too, so a lone 'theirs'
  // shows that they are gone as well.
  assert.deepEqual([readdirSync(root), cleared], [['theirs'], ['password-store', 'app-files']]);
  assert.deepEqual(await finishReset(data, finish), { kind: 'none' });
  assert.equal(cleared.length, 2);
});

test('a reset that is killed after any change on the disk is finished by the next start', async (t) => {
  // Without takes the whole folder is renamed to a place beside it; with takes, all but photos
  // moves into a folder within data, which stays.
  for (const takes of [undefined, (name: string) => name !== 'photos']) {
    using disk = new DyingDisk();
    for (let changes = 0, isWhole = false; !isWhole; changes += 1) {
      const { root, data, finish, cleared } = computer(t);
      mkdirSync(join(data, 'photos'));
      const with_ = { ...finish, ...(takes && { takes }) };
      // The run that is cut off holds the lock under a number that no process has, so the next run
      // isn't turned away as 'busy'.
      isWhole = await disk.run(changes, () => finishReset(data, { ...with_, pid: GONE }));
      await finishReset(data, with_);
      // A temporary file of a write that never ended holds nothing.
      const left = readdirSync(root).filter((name) => !/\.tmp$|reset-lock\./.test(name));
      assert.deepEqual(left, takes ? ['data', 'theirs'] : ['theirs'], `after ${changes} changes`);
      if (takes) assert.deepEqual(readdirSync(data), ['photos']);
      // A cut between clearing a kind and recording that makes the next start clear it again, so
      // repeats are fine and only the kinds and their order count.
      assert.deepEqual([...new Set(cleared)], ['password-store', 'app-files']);
    }
  }
});

test('half of an older copy never stays where it would pass for saved work', async (t) => {
  using disk = new DyingDisk();
  for (let changes = 0, isWhole = false; !isWhole; changes += 1) {
    const { root, data, finish } = computer(t);
    const older = join(root, 'older');
    writeFileSync(join(older, 'retired-profile.json'), '{}');
    isWhole = await disk.run(changes, () => finishReset(data, { ...finish, pid: GONE }));
    const left = existsSync(older) ? readdirSync(older).length : 0;
    // The copy holds two entries, deep and the profile: 2 means untouched, 0 means gone from its
    // place, and 1 would be a copy half deleted.
    assert.ok(left === 0 || left === 2, `after ${changes} changes`);
    // By then the start may not find it any more.
    await finishReset(data, { ...finish, olderCopies: [] });
    // A copy that was put aside but not yet deleted is found by its suffix, even with olderCopies
    // empty.
    if (left === 0)
      assert.deepEqual(
        readdirSync(root).filter((name) => /older|resetting/.test(name)),
        [],
      );
  }
});

test('a fresh folder is never taken for the one that was reset', async (t) => {
  const { data, finish, cleared } = computer(t);
  // In this stage the old folder is already deleted, so what lies at data now is new and must
  // stay.
  writeResetMark(data, { ...askedResetMark(['app-files']), stage: 'outside' });
  assert.deepEqual(await finishReset(data, finish), { kind: 'done', left: [] });
  assert.deepEqual([existsSync(join(data, 'deep', 'work')), cleared], [true, ['app-files']]);
});

test('what can’t be cleared or deleted keeps no start from going on', async (t) => {
  const { data, finish, cleared } = computer(t);
  const stuck: ResetFinish = {
    ...finish,
    remove: async () => false,
    clear: async (kind) => {
      await finish.clear?.(kind, askedResetMark([]));
      if (kind === 'app-files') throw new Error('no service manager');
      return false;
    },
  };
  t.mock.method(console, 'error', () => {});
  assert.deepEqual(await finishReset(data, stuck), { kind: 'done', left: ['password-store', 'app-files'] });
  assert.partialDeepStrictEqual(readResetMark(data), { stage: 'moved', outside: [], failedStarts: 1 });
  // failedStarts goes from 1 to 2, then to 3, where the mark is dropped; the start after that
  // finds none.
  for (const kind of ['done', 'done', 'none'] as const) {
    assert.equal((await finishReset(data, stuck)).kind, kind);
  }
  assert.equal(cleared.length, 2);
});

test('a folder that another program holds stays whole, and goes once it is let go', async (t) => {
  const { data, finish } = computer(t);
  let tries = 0;
  const held = async () => {
    tries += 1;
    throw busy;
  };
  assert.deepEqual(await finishReset(data, { ...finish, rename: held }, 4), { kind: 'held' });
  assert.deepEqual([tries, readResetMark(data)?.stage], [4, 'asked']);
  assert.equal(readFileSync(join(data, 'deep', 'work'), 'utf8'), 'work');
  assert.equal(existsSync(resetLockPath(data)), false);
  // tries is 4 by now: the first two calls bring it to 3 and 2 and throw, the third brings it to 1
  // and renames.
  const letsGo: ResetFinish['rename'] = async (...way) => {
    tries -= 1;
    if (tries > 1) throw busy;
    await rename(...way);
  };
  assert.equal((await finishReset(data, { ...finish, rename: letsGo })).kind, 'done');
});

test('one start at a time finishes a reset', async (t) => {
  const { data, finish } = computer(t);
  assert.equal(acquireMoveLock(resetLockPath(data), process.ppid), true);
  assert.deepEqual(await finishReset(data, finish), { kind: 'busy' });
  assert.equal(existsSync(join(data, 'deep', 'work')), true);
});
