/*
 * Starts the program's entry as real processes and checks `run` and `status` from outside: what
 * they print, how they exit, and which files a run leaves in its data folder. `start` launches one
 * process and gathers its output; `run` and `statusOf` build on it with their own command. A
 * typical test starts a run, waits for its first output, ends it in some way, and then asks
 * `statusOf` how the stop was recorded.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { makePages } from '../../../scripts/pages.ts';
import { write } from '../../../test/standins/gitRepos.ts';
import { ModelServer } from '../../../test/standins/modelServer.ts';
import { TalkingHome } from '../../../test/standins/talkingHome.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { unnamedPlaces } from '../../../test/standins/unnamedPlaces.ts';
import { DATABASE_FILE, openDatabase } from '../../core/storage/database.ts';
import { lockHolder } from '../launch/folderLock.ts';
import { RUN_LAST_STOP, RUN_MARKER } from './runRecords.ts';
import { RUN_STOP_FOR_FILE, requestRunStop } from './runStop.ts';

const ENTRY = join(import.meta.dirname, '../index.ts');

function start(folder: string, words: readonly string[], env: NodeJS.ProcessEnv = {}) {
  // An empty DISPLAY leaves the process without a screen, and LC_ALL keeps the computer's own
  // language out of the sentences compared below. `env` comes last, so that a test can override
  // any of these.
  const child = spawn(process.execPath, [ENTRY, ...words], {
    env: { ...process.env, DISPLAY: '', AMBROVEX_USER_DATA_DIR: folder, LC_ALL: 'C', SHELL: '', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // Settles at the first output on stdout. A refused run writes nothing there, so only `ended` may
  // be awaited for it.
  const started = once(child.stdout, 'data');
  const ended = Promise.all([text(child.stdout), text(child.stderr), exitOf(child)]);
  return { child, started, ended };
}

const run = (folder: string, ...words: readonly string[]) => start(folder, ['run', ...words]);

function exitOf(child: ChildProcess): Promise<number | string | null> {
  return new Promise((resolve) => child.on('exit', (code, signal) => resolve(code ?? signal)));
}

async function statusOf(folder: string) {
  // A process of its own, which looks at the folder from outside even while a run holds it.
  const [said, , exitCode] = await start(folder, ['status', '--json']).ended;
  return { exitCode, ...JSON.parse(said) };
}

test('a run says where it keeps its data, holds the folder alone, and stops cleanly', async (t) => {
  const folder = join(testFolder(t), 'new', 'data');
  const nothing = { running: false, lastStop: null, environment: null, problems: [], exitCode: 0 };
  assert.deepEqual(await statusOf(folder), nothing);
  assert(!existsSync(folder), 'looking makes no folder');

  const said = [
    `Ambrovex is running. It keeps its data in ${folder}. Press Ctrl+C to stop it.`,
    'Ambrovex has stopped.',
    '',
  ].join('\n');
  const first = run(folder);
  await first.started;
  const refusal = `Ambrovex is already open with the data in ${folder}.\n`;
  assert.deepEqual(await run(folder).ended, ['', refusal, 1]);
  const { running, run: noted, environment } = await statusOf(folder);
  assert.deepEqual([running, noted.pid], [true, first.child.pid]);
  assert.deepEqual(environment, { display: 'none', keychain: 'not-applicable' });

  first.child.kill('SIGTERM');
  assert.deepEqual(await first.ended, [said, '', 0]);
  assert(!existsSync(join(folder, 'steerwright.db-wal')), 'the saved record was closed');
  openDatabase(folder).close();
  // A clean stop takes the marker and the lock away, and leaves a record of the stop that its
  // owner alone can read.
  assert.deepEqual([existsSync(join(folder, RUN_MARKER)), lockHolder(folder)], [false, null]);
  assert.equal(statSync(join(folder, RUN_LAST_STOP)).mode & 0o777, 0o600);
  const stopped = await statusOf(folder);
  assert.equal(stopped.lastStop.pid, first.child.pid);
  assert.deepEqual([stopped.lastStop.reason, stopped.lastStop.exitCode], ['signal', 0]);
});

test('a stop after the steerwright has served a turn, and panels have worked, is as clean', async (t) => {
  await makePages();
  const server = await ModelServer.start();
  t.after(() => server.close());
  const folder = testFolder(t);
  const home = await TalkingHome.start(folder, server.url);
  home.core.services.steerwright.notifyOp('[zw-op] the tide turns', 'agent');
  const { personalWorkspaceDir } = home.core.services.paths;
  // Closed before the run starts; the note queued above stays saved in the inbox for that run to
  // serve.
  await home.core.dispose();
  write(join(personalWorkspaceDir, 'tide/manifest.json'), '{ "api": 2 }');
  write(join(personalWorkspaceDir, 'tide/panel.tsx'), 'export default () => null;');
  // The background job logs 1234 through the imported formatter, so "1,234" in the log proves both
  // that the job ran and that its import was found.
  write(
    join(personalWorkspaceDir, 'tide/server.ts'),
    `import { formatNumber } from '@ambrovex/contracts';
    export default { background: { tell: { everyMs: 1, run: ({ log }) => log(formatNumber(1234)) } } };`,
  );
  const { asked, release } = server.hold();
  const serving = run(folder);
  await asked;
  release('Aye.');
  const reader = new DatabaseSync(join(folder, DATABASE_FILE), { readOnly: true });
  // An empty inbox shows that the note was dealt with; a stop before that would not be one after a
  // served turn.
  while (reader.prepare('SELECT count(*) AS rows FROM inbox').get()?.rows !== 0) await delay(50);
  // SQLite keeps the -wal file while any connection is open, so this reader must be gone before
  // the check below.
  reader.close();
  const log = join(folder, 'panels.log');
  while (!existsSync(log) || !readFileSync(log, 'utf8').includes('tide: 1,234')) await delay(50);
  serving.child.kill('SIGTERM');
  const [said, , exitCode] = await serving.ended;
  assert.deepEqual([said.split('\n').at(-2), exitCode], ['Ambrovex has stopped.', 0]);
  assert(!existsSync(join(folder, 'steerwright.db-wal')), 'the saved record was closed');
  assert.equal((await statusOf(folder)).lastStop.reason, 'signal');
  assert.deepEqual(unnamedPlaces(folder), []);
});

test('a killed run leaves no lock behind, and an earlier stop is not taken for its own', async (t) => {
  const folder = testFolder(t);
  const earlier = run(folder);
  await earlier.started;
  // The second hang-up may come while the run is already stopping. Were either left to its default
  // action, the exit would read 'SIGHUP' and not 0.
  for (const _ of ['from the terminal that closes', 'passed on']) earlier.child.kill('SIGHUP');
  assert.equal((await earlier.ended)[2], 0);

  const killed = run(folder);
  await killed.started;
  killed.child.kill('SIGKILL');
  assert.equal((await killed.ended)[2], 'SIGKILL');
  const { running, lastStop } = await statusOf(folder);
  // The earlier run recorded its stop under another pid. The killed one could record nothing, so
  // its time and code are null and not borrowed from the earlier stop.
  assert.deepEqual(
    [running, lastStop.pid, lastStop.reason, lastStop.stoppedAt, lastStop.exitCode],
    [false, killed.child.pid, 'unrecorded', null, null],
  );

  const next = run(folder);
  await next.started;
  const { startedAt } = JSON.parse(readFileSync(join(folder, RUN_MARKER), 'utf8'));
  const named = { pid: next.child.pid ?? 0, startedAt };
  // A request names its run by pid and start time; a pid that is one off makes it somebody else's.
  requestRunStop(folder, Date.now(), { ...named, pid: named.pid + 1 });
  // The file goes once the run has taken notice of the request. Without this wait the next check
  // could pass before the run had looked.
  while (existsSync(join(folder, RUN_STOP_FOR_FILE))) await delay(50);
  assert.equal(next.child.exitCode, null, 'a stop for another run is no stop');
  requestRunStop(folder, Date.now(), named);
  assert.equal((await next.ended)[2], 0);
});

test('a run whose program was replaced ends for its start entry to start it again', async (t) => {
  const folder = testFolder(t);
  const program = join(folder, 'program');
  writeFileSync(program, 'old');
  const env = { AMBROVEX_RUN_PROGRAM: program, AMBROVEX_RUN_PROGRAM_EVERY_MS: '50' };
  const replaced = start(join(folder, 'data'), ['run'], env);
  await replaced.started;
  // Written beside the program and renamed over it, so the run reads either the old content or the
  // new, and no half-written file.
  writeFileSync(`${program}.new`, 'new');
  renameSync(`${program}.new`, program);
  const [said, , exitCode] = await replaced.ended;
  assert.equal(exitCode, 75);
  assert.deepEqual(said.split('\n').slice(1), [
    'Another version of Ambrovex was installed.',
    'It stops now, so that it can be started again.',
    'Ambrovex has stopped.',
    '',
  ]);
  assert.equal((await statusOf(join(folder, 'data'))).lastStop.reason, 'updated');
});

test('a run refuses what it can not use, and notes why it could not start', async (t) => {
  const folder = testFolder(t);
  const settings = join(folder, 'settings.json');
  writeFileSync(settings, '{ "paths": ["/usr/bin"] }');
  // A wrong word ends with 1, or with 2 for `status`, and a settings file that can't be used with
  // 78. No command at all asks for the window, which the empty DISPLAY rules out.
  const refused: readonly (readonly [readonly string[], number, RegExp])[] = [
    [['run', '--fast'], 1, /doesn't know "--fast"/],
    [['run', '--settings'], 1, /needs a value/],
    [['run', '--settings', 'gone.json'], 78, /^Ambrovex could not use the settings file .*gone\.json/],
    [['run', '--settings', settings], 78, /It has no "path"/],
    [['status', '--anything'], 2, /^Use: ambrovex status/],
    [['link', '--phone'], 1, /isn't there yet/],
    [[], 1, /no screen.*\n.*"ambrovex run"/],
  ];
  await Promise.all(
    refused.map(async ([words, exitCode, reason]) => {
      const [said, complaint, code] = await start(folder, words).ended;
      assert.deepEqual([said, code], ['', exitCode], words.join(' '));
      assert.match(complaint, reason);
    }),
  );

  // The words are fine this time, so the run gets as far as the database and fails there; the
  // failure is noted with the same lines that were printed.
  writeFileSync(join(folder, 'steerwright.db'), 'not a database at all, whatever its name says');
  const [said, complaint, exitCode] = await run(folder).ended;
  assert.deepEqual([said, exitCode], ['', 1]);
  assert.match(complaint, /^Ambrovex could not start: .*damaged/);
  const { lastStop } = await statusOf(folder);
  assert.deepEqual([lastStop.reason, lastStop.lines], ['start-failed', [complaint.trim()]]);
});

test('a data folder that can hold nothing is refused in words', async (t) => {
  const file = join(testFolder(t), 'file');
  writeFileSync(file, '');
  const [said, complaint, exitCode] = await run(file).ended;
  assert.deepEqual([said, exitCode], ['', 1]);
  assert.match(complaint, /^Ambrovex can't save anything\nNothing can be written in .*\n$/);
});

test('a folder whose saved work has moved on is never opened', async (t) => {
  const folder = testFolder(t);
  // The content is no JSON, so the presence of the file alone must be enough.
  writeFileSync(join(folder, 'retired-profile.json'), 'whatever');
  const [said, complaint, exitCode] = await run(folder).ended;
  assert.deepEqual([said, exitCode], ['', 1]);
  assert.match(complaint, /^Your saved work has moved to Ambrovex\n/);
  // The refusal comes before the lock is taken, so no lock file appears.
  assert(!existsSync(join(folder, 'open.lock')));
});
