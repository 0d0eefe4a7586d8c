/*
 * Runs the packaged command-links script on a temporary app folder and bin folder, and reads the
 * links back from disk. The cases share one bin folder and run in order, each starting from what
 * the last one left there.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';

const SCRIPT = join(import.meta.dirname, '../../../resources/package/command-links');

test("a package links the captain's command for every shell, and touches nobody else's", (t) => {
  const folder = testFolder(t);
  const [app, bin] = [join(folder, 'app'), join(folder, 'bin')];
  mkdirSync(join(app, 'resources/axi-bin'), { recursive: true });
  mkdirSync(bin);
  const run = (what: string) => execFileSync(SCRIPT, [what, app, bin]);
  const own = join(app, 'resources/axi-bin/ambrovex-axi');
  const link = join(bin, 'ambrovex-axi');
  const older = join(bin, 'ambrovex-inbox-axi');
  // This plain file must still be there after `remove`.
  writeFileSync(older, 'a script of the person’s');

  run('add');
  assert.equal(readlinkSync(link), own);
  run('remove');
  assert.deepEqual(readdirSync(bin), ['ambrovex-inbox-axi']);

  symlinkSync(join(app, 'bin/of-an-earlier-version'), link);
  run('add');
  assert.equal(readlinkSync(link), own, 'a link that led nowhere in the app any more');

  // A link that leads outside the app belongs to someone else, so neither `add` nor `remove` may
  // change it.
  execFileSync('rm', [link]);
  symlinkSync('/nowhere/else', link);
  run('add');
  run('remove');
  assert.equal(readlinkSync(link), '/nowhere/else');
});
