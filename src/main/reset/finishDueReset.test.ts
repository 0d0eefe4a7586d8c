import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { askedResetMark, writeResetMark } from '../../core/reset/resetMark.ts';
import type { Program } from '../program.ts';
import { finishDueReset } from './finishDueReset.ts';

test('a data folder that a link leads to loses what the app made, and stays where it is', async (t) => {
  const root = testFolder(t);
  const [appData, disk] = [join(root, 'config'), join(root, 'disk')];
  for (const folder of [appData, disk]) mkdirSync(folder);
  for (const name of ['steerwright.db', 'photo']) writeFileSync(join(disk, name), name);
  const config = process.env.XDG_CONFIG_HOME;
  process.env.XDG_CONFIG_HOME = appData;
  t.after(() => {
    if (config === undefined) delete process.env.XDG_CONFIG_HOME;
    else process.env.XDG_CONFIG_HOME = config;
  });
  const dir = join(appData, 'ambrovex');
  symlinkSync(disk, dir);
  writeResetMark(dir, askedResetMark([]));
  const program: Program = { args: [], path: '', version: '1.0.0', packaged: true, flavor: 'release' };
  assert.deepEqual(await finishDueReset(program), { kind: 'done', left: [] });
  assert.deepEqual(
    [readlinkSync(dir), readdirSync(disk), readdirSync(appData)],
    [disk, ['photo'], ['ambrovex']],
  );
  assert.equal(existsSync(join(dir, 'steerwright.db')), false);
});
