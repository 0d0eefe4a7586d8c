/*
 * Finishes resets on real folders, with the config home pointed into a test folder in place of the
 * person's own. Each test writes a reset mark for the data folder, runs the reset and looks at
 * what is left on disk. One covers a mark that can't be read and the asking around it, the other a
 * data folder that is a link.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { askedResetMark, writeResetMark } from '../../core/reset/resetMark.ts';
import { resetMarkPath } from '../../core/reset/resetMarkPath.ts';
import type { Program } from '../program.ts';
import { finishDueReset } from './finishDueReset.ts';
import { resetBeforeStart } from './resetBeforeStart.ts';

function ownFolder(t: TestContext): string {
  const appData = join(testFolder(t), 'config');
  mkdirSync(appData);
  const config = process.env.XDG_CONFIG_HOME;
  process.env.XDG_CONFIG_HOME = appData;
  t.after(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so one that
    // was unset is deleted.
    if (config === undefined) delete process.env.XDG_CONFIG_HOME;
    else process.env.XDG_CONFIG_HOME = config;
  });
  return join(appData, 'ambrovex');
}

const program: Program = { args: [], path: '', version: '1.0.0', packaged: true, flavor: 'release' };

test('a reset that can’t go on says why, and deletes nothing', async (t) => {
  const dir = ownFolder(t);
  t.mock.method(console, 'error', () => {});
  mkdirSync(dir);
  writeFileSync(join(dir, 'work'), 'work');
  const mark = resetMarkPath(dir);
  // Cut off in the middle, so it can't be parsed.
  writeFileSync(mark, '{"stage":"as');
  const told: string[] = [];
  // push answers the new length: 1 asks for another try and 2 gives up, so the same trouble is
  // told twice.
  const asksAgain = async (why: string) => told.push(why) < 2;
  assert.equal(await resetBeforeStart(program, asksAgain), false);
  assert.equal(told.length, 2);
  assert.ok(told[0]?.includes(`${mark} can't be read`), told[0]);
  assert.deepEqual(readdirSync(dir), ['work']);
  writeResetMark(dir, askedResetMark([]));
  assert.equal(await resetBeforeStart(program, asksAgain), true);
  assert.equal(existsSync(dir), false);
});

test('a data folder that a link leads to loses what the app made, and stays where it is', async (t) => {
  const dir = ownFolder(t);
  const disk = testFolder(t);
  for (const name of ['steerwright.db', 'photo']) writeFileSync(join(disk, name), name);
  symlinkSync(disk, dir);
  writeResetMark(dir, askedResetMark([]));
  assert.deepEqual(await finishDueReset(program), { kind: 'done', left: [] });
  // The link still leads to the same folder, which keeps only the file that isn't the app's, and
  // nothing else is left beside the link.
  assert.deepEqual(
    [readlinkSync(dir), readdirSync(disk), readdirSync(dirname(dir))],
    [disk, ['photo'], ['ambrovex']],
  );
  assert.equal(existsSync(join(dir, 'steerwright.db')), false);
});
