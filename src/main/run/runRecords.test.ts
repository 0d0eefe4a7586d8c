/*
 * Checks how the run marker, the last-stop record, the folder lock and stop requests together
 * decide what is told about a run. The tests put real files into a test folder, by hand or through
 * `markRunning`, and read them back through the status and stop functions. They hold to one rule
 * above all: what can't be read or proved is told as unknown or unrecorded, not as a proper stop.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { holdDataFolder } from '../launch/folderLock.ts';
import { keychainLockFromFlags, runEnvironment } from './runEnvironment.ts';
import { markRunning, ownedRun, RUN_LAST_STOP, RUN_MARKER, readRunStatus } from './runRecords.ts';
import { runStatusCommand } from './runStatus.ts';
import { RUN_STOP_FOR_FILE, stopRunningCommand, watchRunStop } from './runStop.ts';

/**
 * The test process's own number: it is alive, and it is the process that takes the lock below, so
 * the marker can match its holder.
 */
const RUN = { pid: process.pid, startedAt: '2026-01-02T03:04:05.678Z' };
const SEEN = { display: 'none', keychain: 'not-applicable' } as const;

test('records that can not be read are never taken for a stop', (t) => {
  const folder = testFolder(t);
  const marker = join(folder, RUN_MARKER);
  // Broken JSON, JSON that is no object, a pid out of range, and a start that is no date.
  for (const text of [
    '{',
    'null',
    '{"pid":-1,"startedAt":"2026-01-02T03:04:05.678Z"}',
    '{"pid":1,"startedAt":"not a date"}',
  ]) {
    writeFileSync(marker, text);
    const { exitCode, stdout } = runStatusCommand(['--json'], folder);
    const { running, problems } = JSON.parse(stdout);
    assert.deepEqual([exitCode, running, problems.length], [1, null, 1], text);
    // Asking for the status must leave even a damaged marker as it was.
    assert.equal(readFileSync(marker, 'utf8'), text);
  }
  // The damaged marker would report the same problem by itself, so it has to go before the other
  // record is tested.
  rmSync(marker);
  writeFileSync(join(folder, RUN_LAST_STOP), '{}');
  assert.deepEqual(readRunStatus(folder).problems, ['unreadable']);
});

test('a run is told by its marker and the lock together', (t) => {
  const folder = testFolder(t);
  const letGo = holdDataFolder(folder);
  // A lock without a marker: somebody holds the folder, but nothing says it is a command, so
  // `running` is null rather than false.
  assert.deepEqual([readRunStatus(folder).running, readRunStatus(folder).problems], [null, ['otherProcess']]);
  assert.equal(stopRunningCommand(folder), false, 'a window is no command');

  writeFileSync(join(folder, RUN_MARKER), JSON.stringify(RUN));
  const first = readRunStatus(folder);
  assert.deepEqual(
    [first.running, first.run, first.environment],
    [true, RUN, null],
    'the marker of earlier versions',
  );
  const signalled: number[] = [];
  assert.equal(
    stopRunningCommand(folder, undefined, (pid) => signalled.push(pid)),
    true,
  );
  // With a run named, the request goes into a file and no signal is sent, so `signalled` still
  // holds one number.
  assert.equal(
    stopRunningCommand(folder, undefined, (pid) => signalled.push(pid), RUN),
    true,
  );
  assert.deepEqual(signalled, [process.pid], 'a named run is asked through the folder');
  // `at` is set to 0 on both sides, so only the run's identity is compared.
  assert.deepEqual(
    { ...JSON.parse(readFileSync(join(folder, RUN_STOP_FOR_FILE), 'utf8')), at: 0 },
    { at: 0, ...RUN },
  );

  // The process still lives and the marker is still there; the missing lock alone makes the run
  // count as over.
  letGo?.();
  assert.equal(ownedRun(folder), null, 'the number is used again, by a process without the lock');
  assert.equal(readRunStatus(folder).lastStop?.reason, 'unrecorded');
});

test('the end of a run is noted once, and a late reading of its surroundings changes nothing', async (t) => {
  const folder = testFolder(t);
  const reading = Promise.withResolvers<typeof SEEN>();
  const end = markRunning(folder, RUN, reading.promise);
  assert(existsSync(join(folder, RUN_MARKER)));
  end({ reason: 'updated', exitCode: 75, lines: ['a'] });
  // Would note 'quit' with exit code 0 over the first end if ends were noted twice.
  end();
  reading.resolve(SEEN);
  // Lets the late reading's callback run first; without its check for an ended run, it would write
  // the marker again.
  await new Promise(setImmediate);
  assert.equal(existsSync(join(folder, RUN_MARKER)), false);
  const { running, lastStop } = readRunStatus(folder);
  assert.deepEqual([running, lastStop?.reason, lastStop?.exitCode], [false, 'updated', 75]);
  assert.match(runStatusCommand([], folder).stdout, /\na\n$/, 'in the words that the run left');
});

test('a run whose end can not be noted ends all the same, and is never taken for one that stopped', (t) => {
  const folder = testFolder(t);
  const log = t.mock.method(console, 'error', () => {});
  const end = markRunning(folder, RUN, SEEN);
  // A folder in the record's place makes the write fail. The marker is removed only after that
  // write, so it stays.
  mkdirSync(join(folder, RUN_LAST_STOP));
  end();
  // Left in place, it would read as an unreadable record instead of a missing one.
  rmdirSync(join(folder, RUN_LAST_STOP));
  assert.equal(readRunStatus(folder).lastStop?.reason, 'unrecorded');
  assert.equal(log.mock.callCount(), 1);
});

test('a run sees its display, and on a Mac the keychain of its own account', async () => {
  const never = async () => assert.fail('only a Mac has one');
  const linux = (env: NodeJS.ProcessEnv, own = false) => runEnvironment('linux', env, own, never);
  assert.equal((await linux({ DISPLAY: ':99' })).display, 'session');
  assert.deepEqual([(await linux({})).display, (await linux({}, true)).display], ['none', 'own']);
  const asked: string[] = [];
  const seen = await runEnvironment('darwin', {}, false, async (path) => {
    asked.push(path);
    // 6 is binary 110: the lowest bit is unset, so the other two don't make it unlocked. 7 and 1
    // both have it.
    return keychainLockFromFlags(6);
  });
  assert.deepEqual(seen, { display: 'unknown', keychain: 'locked' });
  assert.match(asked.join(), /\/Library\/Keychains\/login\.keychain-db$/);
  assert.deepEqual([keychainLockFromFlags(7), keychainLockFromFlags(1)], ['unlocked', 'unlocked']);
});

test('a run takes away every stop request, and follows only its own', async (t) => {
  const folder = testFolder(t);
  const path = join(folder, RUN_STOP_FOR_FILE);
  let stops = 0;
  const end = watchRunStop({ folder, run: RUN, periodMs: 1, readsAnyStop: false, stop: () => (stops += 1) });
  t.after(end);
  // Three texts that are no request, one for another pid, and last the run's own.
  for (const text of [
    'null',
    '42',
    '"stop"',
    JSON.stringify({ at: 1, ...RUN, pid: 1 }),
    JSON.stringify({ at: 1, ...RUN }),
  ]) {
    // Looks before each write, so it judges the texts before this one; the last is counted after
    // the loop.
    assert.equal(stops, 0, text);
    writeFileSync(path, text);
    // Waits for the watch to take the file away, and gives its timer room to run.
    while (existsSync(path)) await new Promise(setImmediate);
  }
  assert.equal(stops, 1);
});
