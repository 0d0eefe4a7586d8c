import assert from 'node:assert/strict';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { startOwnDisplay, xauthority } from './ownDisplay.ts';

test('an authority entry holds for any display of this computer', () => {
  const entry = Buffer.from(xauthority(new Uint8Array(16).fill(7)));
  // Two bytes each for the family and four field lengths, then 18 for the name and 16 for the
  // cookie; the address and the display number are empty. That makes 44.
  assert.equal(entry.length, 2 + 2 + 2 + 2 + 18 + 2 + 16);
  assert.equal(entry.subarray(0, 8).toString('hex'), 'ffff000000000012');
  assert.equal(entry.subarray(8, 26).toString(), 'MIT-MAGIC-COOKIE-1');
  assert.equal(entry.subarray(26, 28).toString('hex'), '0010');
});

test('a display of its own opens only to whoever can read its cookie, and goes with its end', async (t) => {
  const folder = testFolder(t);
  const { PATH } = process.env;
  t.after(() => {
    process.env.PATH = PATH;
  });
  process.env.PATH = folder;
  assert.equal(await startOwnDisplay(), undefined, 'no server program is installed');
  // The script names node by its full path, since PATH no longer leads there. It reports display
  // 42 on descriptor 3 and stays alive, because an exit before that report would count as a
  // failure.
  const server = `#!${process.execPath}\nrequire('node:fs').writeSync(3, '42\\n'); setInterval(() => {}, 1000);`;
  writeFileSync(join(folder, 'Xvfb'), server, { mode: 0o755 });
  const display = await startOwnDisplay();
  assert(display);
  const { DISPLAY, XAUTHORITY } = display.env;
  assert.deepEqual([DISPLAY, statSync(XAUTHORITY).mode & 0o777], [':42', 0o600]);
  assert.equal(readFileSync(XAUTHORITY).length, 44);
  display.end();
  assert.equal(existsSync(XAUTHORITY), false);
});
