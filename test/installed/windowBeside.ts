/*
 * Checks that a window and a run started apart from it live independently on one data folder. The
 * run is killed, started again, ended by a changed install stamp and started once more, while the
 * window's process number is read from a file to tell whether it is still the same one. Last, the
 * window is ended and the run has to go on without it.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { lockHolder } from '../../src/main/launch/folderLock.ts';
import type { RunningApp } from './runningApp.ts';
import { asPerson, ended, HOME } from './throwawayMachine.ts';

const WINDOW = ['ambrovex', '--headless', '--no-sandbox'];
const WANTED = join(HOME, '.config/systemd/user/default.target.wants');
const STAMP = '/usr/lib/ambrovex/installed';

/** A window stays with the run that somebody started, also when that is killed, started again, and updated. */
export async function windowBeside(folder: string, app: RunningApp, version: string): Promise<void> {
  const open = lockHolder(folder);
  if (open?.pid) process.kill(open.pid);
  // The next run needs the folder for itself, so the old holder must have let go of the lock
  // first.
  while (lockHolder(folder)) await sleep(50);
  const startRun = async () => {
    const run = asPerson(['ambrovex', 'run']);
    await app.runs(version);
    return run;
  };
  /** Only the window can tell what starts at login, so its answer says that it is there. */
  const startsAtLogin = async (startAtLogin: boolean) => {
    // A request fails while no window is there to answer, so it is repeated until the wanted value
    // comes back. The folder of systemd links must then agree with that answer.
    for (;;) {
      const asked = app.ask('amx:presence:set', [{ startAtLogin, showInDock: true }]);
      if ((await asked.catch(() => undefined))?.startAtLogin === startAtLogin) break;
      await sleep(200);
    }
    assert.equal(existsSync(WANTED) && readdirSync(WANTED).length > 0, startAtLogin);
  };
  const holder = join(folder, 'beside-window/launches/window');
  // Gives the window's process number as text, or nothing when no window holds the file.
  const windowNow = () => (existsSync(holder) ? readFileSync(holder, 'utf8') : '');

  const first = await startRun();
  asPerson(WINDOW);
  await startsAtLogin(true);
  const window = windowNow();
  assert.equal(await ended(asPerson(WINDOW)), 0, 'a second launch leaves it to the window that is there');

  first.kill('SIGKILL');
  await ended(first);
  const second = await startRun();
  // The setting was already true, so it is turned off and on again: only a window that reached the
  // second run can carry out both changes.
  await startsAtLogin(false);
  await startsAtLogin(true);
  assert.equal(windowNow(), window, 'the same window came along');

  writeFileSync(STAMP, 'another build');
  assert.equal(await ended(second), 75);
  // What systemd would do now.
  const third = await startRun();
  // The file may be empty between the old window and the new one, so an empty text doesn't count
  // as a new window.
  while (windowNow() === window || windowNow() === '') await sleep(100);
  await startsAtLogin(false);
  process.kill(Number(windowNow()));
  while (windowNow() !== '') await sleep(50);
  third.kill();
  assert.equal(await ended(third), 0, 'the run goes on without a window until somebody ends it');
}
