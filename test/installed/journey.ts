// The life of an installed app, with real packages, apt and polkit, on a machine that is thrown away afterwards:
//
//   npm run installed

import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeReleases } from './releases.ts';
import { RunningApp } from './runningApp.ts';
import {
  asPerson,
  enterThrowawayMachine,
  HOME,
  missing,
  personAnswers,
  startSystem,
} from './throwawayMachine.ts';

const reason = missing();
if (reason) {
  console.log(`Not tried: ${reason}.`);
  process.exit();
}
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

async function live(): Promise<void> {
  const at = performance.now();
  const step = (words: string) =>
    console.log(`${((performance.now() - at) / 1000).toFixed(1).padStart(6)} s  ${words}`);
  const first = releases.build('0.1.0');
  releases.build('0.2.0');
  step('two versions are built');
  execFileSync('apt-get', ['install', '--yes', '--no-install-recommends', first], { stdio: 'ignore' });
  step('the first one is installed');

  asPerson(['ambrovex', '--headless', '--no-sandbox']);
  const app = new RunningApp(join(HOME, '.config/ambrovex'));
  await app.runs('0.1.0');
  step('its window is open');
  releases.publish('0.1.0');
  assert.equal((await app.ask('amx:update:check', [])).updateAvailable, false);
  releases.publish('0.2.0');
  const offered = await app.ask('amx:update:check', []);
  assert.deepEqual(offered.install, { asksPassword: true, restarts: true }, JSON.stringify(offered));
  const install = async () => {
    const answer = await app.ask('amx:update:install', []);
    return answer.ok ? 'ok' : answer.problem;
  };
  assert.match(await install(), /in a terminal: sudo \/usr\/lib\/ambrovex\/install-update \//);
  personAnswers('no');
  assert.match(await install(), /password was not given/);
  personAnswers('yes');
  assert.equal(await install(), 'ok');
  step('the update is allowed');
  await app.runs('0.2.0');
  step('the second version runs');
  const now = await app.ask('amx:update:status', []);
  assert.deepEqual([now.currentVersion, now.updateAvailable, now.problem], ['0.2.0', false, undefined]);
  await app.close();
}
