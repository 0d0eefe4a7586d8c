// The life of an installed app, with real packages, apt and polkit, on a machine that is thrown away afterwards:
//
//   npm run installed

import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { INSTALLING_MARK } from '../../src/main/installed/places.ts';
import { helperAlone } from './helperAlone.ts';
import { makeReleases } from './releases.ts';
import { RunningApp } from './runningApp.ts';
import {
  asPerson,
  enterThrowawayMachine,
  HOME,
  leaveRoom,
  missing,
  personAnswers,
  startSystem,
} from './throwawayMachine.ts';
import { windowBeside } from './windowBeside.ts';
import { workingCrew } from './workingCrew.ts';

const FOLDER = join(HOME, '.config/ambrovex');

const reason = missing();
if (reason) {
  console.log(`Not tried: ${reason}.`);
  // Leaving with code 0 makes a computer that lacks the tools count as not tried, not as failed.
  process.exit();
}
// In the first process this call does not return: it starts the same script again with mounts of
// its own and exits with that script's status. Everything below runs only in the second process,
// where installing packages can't change the real system.
enterThrowawayMachine();
const releases = await makeReleases();
const endSystem = await startSystem();
try {
  await live();
  console.log('The installed app lived.');
} finally {
  endSystem();
  releases.close();
  rmSync(releases.folder, { recursive: true, force: true });
}
process.exit();

/**
 * Runs the whole story in one order, where each stage needs the state the last one left. The first
 * version must survive every refused or failed installation, because the final update starts from
 * it with a crewmate in the middle of a turn.
 */
async function live(): Promise<void> {
  const at = performance.now();
  const step = (words: string) =>
    console.log(`${((performance.now() - at) / 1000).toFixed(1).padStart(6)} s  ${words}`);
  const first = releases.build('0.1.0');
  const second = releases.build('0.2.0');
  step('two versions are built');
  execFileSync('apt-get', ['install', '--yes', '--no-install-recommends', first], { stdio: 'ignore' });
  step('the first one is installed');
  await helperAlone(second);
  step('its helper installs nothing for an app that did not ask for it to the end');

  const crew = await workingCrew(FOLDER);
  asPerson(['ambrovex', '--headless', '--no-sandbox']);
  const app = new RunningApp(FOLDER);
  await app.runs('0.1.0');
  step('its window is open');
  // Checks that an update is on offer, then tries to install it. A refusal and a failed request
  // both come back as the words of the problem, so the callers can match either in the same way.
  const install = async () => {
    const { updateAvailable, install: how } = await app.ask('amx:update:check', []);
    assert.deepEqual([updateAvailable, how], [true, { asksPassword: true, restarts: true }]);
    const answer = await app
      .ask('amx:update:install', [])
      .catch((error: Error) => ({ ok: false as const, problem: error.message }));
    step(answer.ok ? 'installs' : answer.problem);
    return answer.ok ? 'ok' : answer.problem;
  };
  releases.publish('0.1.0');
  assert.equal((await app.ask('amx:update:check', [])).updateAvailable, false);

  personAnswers('yes');
  // The bytes are added after publishing, so the feed still describes the shorter file and the
  // download can't agree with it.
  appendFileSync(releases.publish('0.1.1', readFileSync(second)), 'more');
  assert.match(await install(), /not what was published/);
  const forged = readFileSync(second);
  // One bit is flipped before publishing, so the feed describes these very bytes. The refusal has
  // to come from a check of the package itself.
  forged[forged.length - 1] = (forged.at(-1) ?? 0) ^ 1;
  releases.publish('0.1.2', forged);
  assert.match(await install(), /no release of Ambrovex/);
  // The feed calls this 0.1.3, but the package inside is 0.1.0, so the version within the package
  // has to decide.
  releases.publish('0.1.3', readFileSync(first));
  assert.match(await install(), /not newer/);
  releases.publish('0.2.0');
  releases.line.package = 'cut';
  assert.match(await install(), /stopped before it finished/);
  releases.line.package = 'held';
  // Not awaited here, because a held download never ends by itself. The loop below waits until it
  // is under way, and only then does "later" have something to stop.
  const late = install();
  while ((await app.ask('amx:update:status', [])).phase !== 'downloading') await sleep(20);
  await app.ask('amx:update:later', []);
  assert.match(await late, /waits for later/);
  releases.line.package = 'whole';
  personAnswers('not_handled');
  assert.match(await install(), /in a terminal: sudo \/usr\/lib\/ambrovex\/install-update \//);
  personAnswers('no');
  assert.match(await install(), /password was not given/);
  await app.runs('0.1.0');
  step('whatever was no release, or not wanted, left the first version at work');

  personAnswers('yes');
  // With 10 MB left the installation is refused before it starts. With 150 MB it is allowed to
  // start, but fails on the way, and the first version has to come back.
  leaveRoom(10_000_000);
  assert.match(await install(), /disk has room/);
  leaveRoom(150_000_000);
  assert.equal(await install(), 'ok');
  // The first loop waits for the mark to appear and the second for it to go. With the second
  // alone, the test could run ahead before the installation had begun.
  while (!existsSync(INSTALLING_MARK)) await sleep(10);
  while (existsSync(INSTALLING_MARK)) await sleep(10);
  leaveRoom();
  await app.runs('0.1.0');
  assert.match((await app.ask('amx:update:check', [])).problem ?? '', /The last installation failed/);
  step('a full disk brought the first version back');

  await crew.begin(app);
  step('a crewmate is in the middle of a turn');
  assert.equal(await install(), 'ok');
  step('the update is allowed');
  while (existsSync(INSTALLING_MARK)) await sleep(10);
  // The clock starts when the mark is gone, so the seconds cover only the time until the new
  // version answers.
  const installed = performance.now();
  await app.runs('0.2.0');
  const seconds = ((performance.now() - installed) / 1000).toFixed(1);
  step(`the second version runs, ${seconds} s after apt had done its work`);
  const now = await app.ask('amx:update:status', []);
  assert.deepEqual([now.currentVersion, now.updateAvailable, now.problem], ['0.2.0', false, undefined]);
  // The model's answer is still held back since crew.begin, and is let go only here, with the
  // second version running.
  await crew.wentOn();
  step('the crewmate went on where it stopped');
  crew.close();
  await windowBeside(FOLDER, app, '0.2.0');
  step('a window stayed with the run beside it');
  await app.close();
}
