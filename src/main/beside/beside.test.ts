import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { linkedHome } from '../../../test/standins/linkedDevice.ts';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { LocalDoor } from '../../core/connection/localDoor.ts';
import { askedResetMark, removeResetMark, writeResetMark } from '../../core/reset/resetMark.ts';
import { DEFAULT_APPEARANCE } from '../../shared/records/appearance.ts';
import type { RelaunchOptions } from '../relaunch.ts';
import type { LastStop, RunStatus } from '../run/runRecords.ts';
import { BesideWindow } from './besideWindow.ts';
import { betweenStops, commandNotice, runEnd } from './runEnd.ts';

const RUN = { pid: 7, startedAt: '2026-12-31T10:00:00.000Z' };
const NEXT = { pid: 8, startedAt: '2026-12-31T10:05:00.000Z' };
const AT = Date.parse('2026-12-31T10:04:00.000Z');
const WAIT_MS = 60_000;

const running = (run = RUN): RunStatus => ({
  ...{ running: true, run, lastStop: null, environment: null, problems: [] },
});
/**
 * An unrecorded stop has no time, as nobody was left to note one. The others all stop at `AT`,
 * four minutes after `RUN` began.
 */
function stopped(reason: LastStop['reason'], exitCode: number | null, run = RUN): RunStatus {
  const stoppedAt = reason === 'unrecorded' ? null : new Date(AT).toISOString();
  const lastStop = { ...run, stoppedAt, reason, exitCode, lines: [] };
  return { running: false, lastStop, environment: null, problems: [] };
}

test('what a window says of a run that ended goes by that run alone, and by what would start the next', () => {
  const unreadable: RunStatus = { ...stopped('quit', 0), running: null };
  const never: RunStatus = { ...running(), running: false };
  // With an entry that would start the next run, an update counts as waiting up to 59,999 ms and
  // as stopped from 60,000 ms on. Without an entry there is nothing to wait for, so it is stopped
  // at 0 ms. In the last case the record tells of `NEXT`, pid 8, while the window followed `RUN`,
  // pid 7: that record can't say how `RUN` ended, so it counts as crashed.
  const cases: readonly (readonly [
    RunStatus,
    entry: boolean,
    goneFor: number,
    notice: string | undefined,
  ])[] = [
    [running(), true, 0, undefined],
    [unreadable, true, 0, undefined],
    [stopped('updated', 75), true, WAIT_MS - 1, 'waiting updated'],
    [stopped('updated', 75), true, WAIT_MS, 'stopped updated'],
    [stopped('updated', 75), false, 0, 'stopped updated'],
    [stopped('signal', 0), true, 0, 'stopped signal'],
    [stopped('unrecorded', null), true, 0, 'stopped crashed'],
    [stopped('updated', 75, NEXT), true, 0, 'stopped crashed'],
  ];
  for (const [status, hasEntry, goneFor, words] of cases) {
    const notice = commandNotice(runEnd(status, RUN), hasEntry, goneFor, WAIT_MS);
    assert.equal(notice ? `${notice.state} ${notice.ending}` : undefined, words, JSON.stringify(status));
  }
  assert.equal(runEnd(never, null), null, 'no command ever ran here');

  const opens = (status: RunStatus, hasEntry = true, after = 0, startedHereAt?: number) =>
    betweenStops(status, hasEntry, AT + after, WAIT_MS, startedHereAt);
  assert.deepEqual(
    [opens(stopped('updated', 75)), opens(stopped('updated', 75), true, WAIT_MS)],
    [true, false],
  );
  assert.deepEqual([opens(stopped('updated', 75), false), opens(stopped('quit', 0))], [false, false]);
  // The stop was at `AT` and the start here at `AT + 1`, so the start is the later of the two and
  // the gap no longer counts as one between runs.
  assert.equal(
    opens(stopped('updated', 75), true, 1, AT + 1),
    false,
    'the captain started the app here since',
  );
  assert.equal(opens(stopped('unrecorded', null)), false, 'it may have ended with the computer');
});

async function besideWindow(t: TestContext, first: RunStatus) {
  const preferences = { appearance: DEFAULT_APPEARANCE, layout: {}, panels: {} };
  const asked: string[] = [];
  const home = await linkedHome(t, {
    // Notes each call as one line, the channel and then its arguments as JSON, such as
    // `amx:own-window:focused true`. The tests compare these lines as text.
    dispatch: async (channel, args) => {
      asked.push([channel, ...args.map((arg) => JSON.stringify(arg))].join(' '));
      return channel === 'amx:shell:preferences' ? preferences : { ok: true };
    },
  });
  const folder = testFolder(t);
  const openDoor = async () => {
    const door = await LocalDoor.open({
      ...{ folder, run: RUN, command: (_, response) => response.end() },
      connected: (socket, stream) => home.home.adopt(socket, stream),
    });
    t.after(() => door.close());
    return door;
  };
  // The window's callbacks read these fields anew at each call, so a test changes the run's
  // record, the build or the clock by a plain assignment.
  const world = { status: first, build: 'first', now: AT, atLogin: false };
  const opened: string[] = [];
  const relaunched: RelaunchOptions[] = [];
  const window = new BesideWindow({
    ...{ folder, door: folder, answerWaitMs: WAIT_MS, entryWaitMs: WAIT_MS, lookMs: 5, retryMs: [5] },
    entry: {
      inPlace: () => true,
      // A call without an argument takes the present value as its default, so it writes back what
      // was there and only reads.
      atLogin: async (set = world.atLogin) => {
        world.atLogin = set;
        return set;
      },
      letGo: async () => {},
    },
    installedBuild: () => world.build,
    readStatus: () => world.status,
    now: () => world.now,
    ...{ tell: () => {}, placeChanged: () => {}, speak: () => {} },
    openPage: async (url) => void opened.push(url),
    relaunch: (options) => void relaunched.push(options),
  });
  t.after(() => window.dispose());
  window.start();
  // Polls by the real clock, since `world.now` moves only when a test moves it. The error prints
  // the source of the condition that never held.
  const until = async (holds: () => boolean) => {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) if (holds()) return;
    throw new Error(`It never came: ${holds}; ${JSON.stringify(window.thisMac())}`);
  };
  // Gives false for any role but home, so a wait for `undefined` can't pass by mistake in another
  // role.
  const notice = () => {
    const place = window.thisMac();
    return place.role === 'home' && place.command && `${place.command.state} ${place.command.ending}`;
  };
  return { folder, home, world, window, openDoor, until, notice, asked, opened, relaunched };
}

test('a window follows the run beside it, and starts no steerwright that nobody asked for', async (t) => {
  const beside = await besideWindow(t, running());
  const { home, world, window, openDoor, until, notice, asked, opened, relaunched } = beside;
  assert.deepEqual(window.thisMac(), { role: 'home', left: null, byCommand: true });
  await assert.rejects(window.dispatch('amx:converse', ['Hello']), 'nobody is there to hear it');
  // The record still says that the run works, but no door is open. Once the full wait has gone by
  // on the test's clock, the window says so.
  world.now += WAIT_MS;
  await until(() => notice() === 'stopped not-answering');

  const door = await openDoor();
  await until(() => notice() === undefined && window.preferences !== undefined);
  assert.deepEqual(window.thisMac(), { role: 'home', left: null, byCommand: true, caughtUp: 1 });
  assert.equal(window.startHere(), false, 'the run answers');
  window.windowFront(true);
  await until(() => asked.includes('amx:own-window:focused true'));
  assert(asked.includes('amx:own-window:here'));
  // The first ask sets the start at login, the second only reads it. Both answers must say true,
  // and `world.atLogin` must still be true afterwards.
  home.events.emit('amx:own-window:ask', { id: 'a', ask: { kind: 'start-at-login', set: true } });
  home.events.emit('amx:own-window:ask', { id: 'b', ask: { kind: 'start-at-login' } });
  home.events.emit('amx:app:open-page', { url: 'https://example.com/one' });
  home.events.emit('amx:app:open-page', { url: 'file:///etc/passwd' });
  const answers = () => asked.filter((line) => line.startsWith('amx:own-window:answer'));
  await until(() => answers().length === 2);
  for (const answer of answers()) assert.match(answer, /"enabled":true/, 'who only asks changes nothing');
  assert.deepEqual([world.atLogin, opened], [true, ['https://example.com/one']]);

  world.status = stopped('updated', 75);
  // The clock stood a full minute past `AT` by now, which would make the update count as stopped.
  // Set back to the moment of the stop, none of the wait is used up.
  world.now = AT;
  // The record is changed before the door closes, so the window finds the reason for the stop as
  // soon as it loses the run.
  door.close();
  await until(() => notice() === 'waiting updated');
  assert.equal(window.startHere(), false, 'the next run is on its way');
  world.status = running(NEXT);
  world.build = 'second';
  const next = await openDoor();
  await until(() => relaunched.length === 1);
  assert.deepEqual(relaunched, [{}], 'its own program is no longer the one that is installed');

  world.status = stopped('unrecorded', null, NEXT);
  next.close();
  await until(() => notice() === 'stopped crashed');
  // The elements are evaluated from left to right: one relaunch is counted first, then `startHere`
  // adds the second, and `at(-1)` reads that one.
  assert.deepEqual(
    [relaunched.length, window.startHere(), relaunched.at(-1)],
    [1, true, { startHere: true }],
  );
});

test('a window starts again where the run beside it ended for a reset', async (t) => {
  const { world, openDoor, until, notice, relaunched, folder } = await besideWindow(t, running());
  // The mark is there before the door opens, so the check below shows that the mark alone causes
  // no relaunch while the run still answers.
  writeResetMark(folder, askedResetMark([]));
  t.after(() => removeResetMark(folder));
  const door = await openDoor();
  await until(() => notice() === undefined);
  assert.deepEqual(relaunched, [], 'the run still works');
  world.status = stopped('restart', 75);
  door.close();
  await until(() => relaunched.length > 0);
  // Waiting for the notice as well gives the window time to go on after its relaunch, so a second
  // one would show in the last check.
  await until(() => notice() !== undefined);
  assert.deepEqual(relaunched, [{}]);
});
