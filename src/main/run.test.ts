/*
 * Starts real `run` processes on a test folder and checks what they print, how they exit and what
 * they leave there. The helper gathers the whole output and the exit of one process, and its
 * `started` settles at the first output, when the folder is held and the run is waiting for a
 * signal.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { testFolder } from '../../test/standins/testCore.ts';
import { openDatabase } from '../core/storage/database.ts';

function run(folder: string, ...words: readonly string[]) {
  const env = { ...process.env, AMBROVEX_USER_DATA_DIR: folder, LC_ALL: 'C', SHELL: '' };
  const child = spawn(process.execPath, [join(import.meta.dirname, 'index.ts'), 'run', ...words], {
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // A refused run prints to stderr alone, so for such a run this does not settle; await `ended`
  // instead.
  const started = new Promise((resolve) => child.stdout.once('data', resolve));
  const ended = Promise.all([text(child.stdout), text(child.stderr), exitOf(child)]);
  return { child, started, ended };
}

function exitOf(child: ChildProcess): Promise<number | string | null> {
  // The code is null when a signal ended the process, so a killed run answers 'SIGKILL' and a
  // clean stop 0.
  return new Promise((resolve) => child.on('exit', (code, signal) => resolve(code ?? signal)));
}

test('a run says where it keeps its data, holds the folder alone, and stops cleanly', async (t) => {
  const folder = join(testFolder(t), 'new', 'data');
  const said = [
    `Ambrovex is running. It keeps its data in ${folder}. Press Ctrl+C to stop it.`,
    'Ambrovex has stopped.',
    '',
  ].join('\n');
  const first = run(folder);
  await first.started;
  assert.deepEqual(await run(folder).ended, [
    '',
    `Ambrovex is already open with the data in ${folder}.\n`,
    1,
  ]);
  first.child.kill('SIGTERM');
  assert.deepEqual(await first.ended, [said, '', 0]);
  // SQLite removes this file when the last connection closes, so one left behind means that the
  // database was not closed.
  assert(!existsSync(join(folder, 'steerwright.db-wal')), 'the saved record was closed');
  openDatabase(folder).close();

  const killed = run(folder);
  await killed.started;
  killed.child.kill('SIGKILL');
  assert.equal((await killed.ended)[2], 'SIGKILL');
  const next = run(folder);
  await next.started;
  next.child.kill('SIGINT');
  assert.deepEqual(await next.ended, [said, '', 0], 'a killed run leaves no lock behind');
});

test('a run refuses a word it does not know, and tells why it could not start', async (t) => {
  const folder = testFolder(t);
  assert.deepEqual(await run(folder, '--settings', 'x').ended, [
    '',
    '"ambrovex run" doesn\'t know "--settings".\n',
    1,
  ]);
});
