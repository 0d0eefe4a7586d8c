/*
 * Runs the launcher script from the package against a folder of the test's own and checks when it
 * starts the program, waits or gives up. The test steers it through two files alone: the mark of
 * an installation under way, and the stamp named `installed`. Each `start` is a new launcher
 * process, whose output and exit code are then compared.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { INSTALLED, INSTALLING_MARK } from './places.ts';

const LAUNCHER = join(import.meta.dirname, '../../../resources/package/ambrovex');

/** The launcher of an app that lies in a folder of the test's. */
function installedApp(t: TestContext) {
  const folder = testFolder(t);
  const mark = join(folder, 'mark');
  // A plain string replaces only its first occurrence, so a second mention of either path in the
  // launcher would still point at the real system.
  const script = readFileSync(LAUNCHER, 'utf8').replace(INSTALLED, folder).replace(INSTALLING_MARK, mark);
  // Prints its second argument: the launcher has to put one word of its own before `status`.
  writeFileSync(join(folder, 'program'), '#!/bin/sh\necho "runs $2"\n', { mode: 0o755 });
  // The folder comes first in PATH, so a `sleep` called by name finds this one and lasts 10 ms.
  writeFileSync(join(folder, 'sleep'), '#!/bin/sh\nexec /bin/sleep 0.01\n', { mode: 0o755 });
  const start = () => {
    const env = { PATH: `${folder}:${process.env.PATH}` };
    const child = spawn('sh', ['-c', script, 'ambrovex', 'status'], {
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    t.after(() => child.kill());
    const said = { text: '' };
    for (const line of [child.stdout, child.stderr]) line.on('data', (piece) => (said.text += piece));
    // `close` comes after both output streams have ended, so `said.text` is complete once this
    // resolves.
    const ended = new Promise<number | null>((resolve) => child.on('close', resolve));
    return { said, ended };
  };
  return { folder, mark, start };
}

test('the app starts when nobody is putting another version in its place', async (t) => {
  const { folder, mark, start } = installedApp(t);
  writeFileSync(join(folder, 'installed'), '');
  // As the helper writes it; this process stands for it.
  writeFileSync(mark, String(process.pid));
  const held = start();
  // A launcher that ended would win the race with its exit code instead of `waits`.
  const first = await Promise.race([held.ended, new Promise((resolve) => setTimeout(resolve, 500, 'waits'))]);
  assert.equal(first, 'waits');
  rmSync(mark);
  assert.equal(await held.ended, 0);
  assert.equal(held.said.text, 'runs status\n');

  // One above the highest process id that Linux can give, so no running process has it.
  writeFileSync(mark, '4194305');
  assert.equal(await start().ended, 0, 'an installer that was killed holds nobody up');
  rmSync(join(folder, 'installed'));
  const broken = start();
  assert.equal(await broken.ended, 1);
  assert.match(broken.said.text, /not installed completely.*sudo dpkg --configure -a/);
});
