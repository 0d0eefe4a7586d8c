/*
 * Plays a whole desktop in a child process and passes when the child says that the secret lived
 * and ends with code 0. It needs root and a list of programs, and is skipped with the reason where
 * they are missing.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { programIn } from '../src/core/processes/findProgram.ts';

const NEEDED = ['gnome-keyring-daemon', 'dbus-daemon', 'dbus-run-session', 'unshare', 'setpriv', 'mount'];

/** Why this computer can't play a desktop, in words. */
function missing(): string | false {
  if (process.getuid?.() !== 0) return 'only root can give the test a desktop of its own';
  const folders = (process.env.PATH ?? '').split(delimiter);
  const absent = NEEDED.filter((program) => programIn(folders, program) === undefined);
  if (!existsSync('/usr/lib/polkit-1/polkitd')) absent.push('polkitd');
  return absent.length > 0 && `not installed here: ${absent.join(', ')}`;
}

const standin = (name: string) => fileURLToPath(new URL(`standins/${name}`, import.meta.url));

test("a secret's life, with a real keyring and polkit's own questions", { skip: missing() }, async (t) => {
  // unshare gives the child mounts of its own, so what it mounts stays out of the rest of the
  // computer. detached makes it lead a process group, and the negative pid in the hook kills that
  // whole group.
  const desktop = spawn(
    'unshare',
    ['--mount', process.execPath, standin('askedDesktop.ts'), standin('secretsLife.ts'), 'no,yes'],
    { stdio: ['ignore', 'pipe', 'pipe'], detached: true },
  );
  t.after(() => {
    try {
      if (desktop.pid !== undefined) process.kill(-desktop.pid, 'SIGKILL');
    } catch {
      // It ended by itself, with all that it had started.
    }
  });
  let said = '';
  for (const output of [desktop.stdout, desktop.stderr]) output.on('data', (words) => (said += words));
  // close comes after both outputs have ended, unlike exit, so said is complete when it is
  // matched.
  const code = await new Promise((resolve) => desktop.on('close', resolve));
  assert.match(said, /The secret lived\./, said);
  assert.equal(code, 0);
});
