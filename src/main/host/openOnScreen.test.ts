/*
 * Puts a script named `xdg-open` first in the search path; it writes down each argument with a bar
 * after it, and exits with 4 for an address that holds `refused`.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openOnScreen } from './openOnScreen.ts';

test('an address goes to the desktop as one word, and a failure to open it is told', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-open-'));
  const opened = join(folder, 'opened');
  writeFileSync(
    join(folder, 'xdg-open'),
    `#!/bin/sh\nprintf '%s|' "$@" >> '${opened}'\ncase $1 in *refused*) exit 4;; esac\n`,
    { mode: 0o755 },
  );
  process.env.PATH = `${folder}:${process.env.PATH}`;
  delete process.env.WAYLAND_DISPLAY;
  delete process.env.DISPLAY;
  // With neither display variable set, this rejects before an opener starts, so `opened` gets no
  // entry for it.
  await assert.rejects(openOnScreen('https://code.example/'), /Could not open the page/);
  process.env.DISPLAY = ':9';
  await openOnScreen('https://code.example/a b?c=$(id)');
  await assert.rejects(openOnScreen('https://code.example/refused'), /Could not open the page/);
  // Parsing it as a URL throws, so it never reaches the opener as an option.
  await assert.rejects(openOnScreen('--help'), /Invalid URL/);
  assert.equal(
    readFileSync(opened, 'utf8'),
    'https://code.example/a%20b?c=$(id)|https://code.example/refused|',
  );
  rmSync(folder, { recursive: true });
});
