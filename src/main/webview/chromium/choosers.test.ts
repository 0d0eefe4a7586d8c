/*
 * Checks the chooser commands and the reading of their outcome without opening a real dialog. The
 * first test builds commands for three dialogs on each platform and looks where a troublesome path
 * ends up; the second runs small programs in a chooser's place.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { choosersFor, runChooser, type SystemDialog } from './choosers.ts';

const HOSTILE = '/home/kim/a "b"; rm -rf $HOME';
const dialogs: readonly SystemDialog[] = [
  { kind: 'folder', title: 'Choose a project', startAt: HOSTILE },
  { kind: 'file', title: 'Choose a file', startAt: HOSTILE },
  { title: 'Export', name: HOSTILE, filter: { name: 'JSON', extensions: ['json'] } },
];

test("what a person's folders are called never becomes part of a command's text", () => {
  for (const dialog of dialogs) {
    for (const { args } of [...choosersFor(dialog, 'darwin'), ...choosersFor(dialog, 'win32')]) {
      // Drops arguments that are exactly the path, so what remains is script text, switches and
      // titles.
      const script = args.filter((arg) => arg !== HOSTILE).join('\n');
      assert(!script.includes('rm -rf'), script);
    }
    for (const { args } of choosersFor(dialog, 'linux')) {
      // On Linux the path may follow a switch, as in --filename=, but must stay within a single
      // argument.
      assert.equal(args.filter((arg) => arg.includes(HOSTILE)).length, 1);
    }
  }
});

test('the chosen path comes back whole; a dialog that was closed or is missing says so', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-chooser-'));
  try {
    const program = join(folder, 'zenity');
    // Prints a path with a space at either end when asked for a folder, and otherwise exits with 1
    // like a cancelled dialog.
    writeFileSync(program, '#!/bin/sh\ncase "$*" in *--directory*) echo " /a b ";; *) exit 1;; esac\n');
    chmodSync(program, 0o755);
    const ask = (args: readonly string[]) => runChooser({ program, args }, process.env);
    assert.equal(await ask(['--directory']), ' /a b ');
    assert.equal(await ask([]), null);
    const wait = { program: 'sleep', args: ['60'] };
    // The signal ends the program after 50 ms, long before its 60 seconds are over.
    assert.equal(await runChooser(wait, process.env, AbortSignal.timeout(50)), null);
    assert.equal(await runChooser({ program: join(folder, 'gone'), args: [] }, process.env), 'absent');
  } finally {
    rmSync(folder, { recursive: true });
  }
});
