/*
 * Tests the systemd entry from the text of its unit up to the start-at-boot command. In place of
 * systemctl and loginctl stand functions that note each call and give prepared answers, so the
 * computer's own services stay untouched. Only systemd-analyze is really run, and the test that
 * needs it is skipped where it is missing. Units are written into a test folder, and later steps
 * of a test build on the files that earlier ones left there.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { holdDataFolder } from '../launch/folderLock.ts';
import { bootUnit, settingsIn } from './runUnit.ts';
import type { ServiceAnswer } from './serviceManager.ts';
import { type BootContext, startAtBoot } from './startAtBoot.ts';
import {
  entryAtLogin,
  setEntryAtLogin,
  startByEntry,
  stopByEntry,
  unitFile,
  wantedBy,
} from './startEntry.ts';

const UNIT = { words: ['/usr/bin/ambrovex'], switches: [], env: { AMBROVEX_RUN_AGENT: 'run' } };

/**
 * Makes a context whose programs answer from a table. A key fits when the command line contains
 * it, and the first that fits wins. Its fields are laid over a success with empty output, so a
 * call that no key fits succeeds.
 */
function boot(folder: string, answers: Readonly<Record<string, Partial<ServiceAnswer>>> = {}) {
  const asked: string[] = [];
  const ask =
    (program: string) =>
    async (...words: readonly string[]) => {
      asked.push([program, ...words].join(' '));
      const found = Object.entries(answers).find(([part]) => asked.at(-1)?.includes(part));
      return { ok: true, output: '', ...found?.[1] };
    };
  const context: BootContext = {
    ...{ service: 'run.service', unitsDir: join(folder, 'units'), unit: UNIT, user: 'ada', cwd: folder },
    ...{ dataDir: folder, systemctl: ask('systemctl'), loginctl: ask('loginctl'), systemdRuns: () => false },
  };
  return { context, asked };
}

test('systemd reads the unit as it was meant', { skip: noSystemd() }, (t) => {
  const folder = testFolder(t);
  // The name holds what has a meaning of its own in a unit: 100% is written as 100%%, and "$HOME"
  // as \"$$HOME\". settingsIn has to undo all of it.
  const settings = join(folder, 'run 100% "$HOME" \\ mine.json');
  // The check by systemd also looks for the program itself, so the unit names one that is commonly
  // there.
  const unit = bootUnit({ ...UNIT, words: ['/bin/echo'], env: { NOTE: '50% "done" \\' }, settings });
  assert.equal(settingsIn(unit), settings);
  const file = join(folder, 'ambrovex-run.service');
  writeFileSync(file, unit);
  const { stdout, stderr } = spawnSync('systemd-analyze', ['verify', '--man=no', file], { encoding: 'utf8' });
  assert.deepEqual(
    (stdout + stderr).split('\n').filter((line) => line.includes(file)),
    [],
  );
  assert.match(bootUnit(UNIT), /^ExecStart="\/usr\/bin\/ambrovex" "--ozone-platform=x11" "run"$/m);
  assert.match(bootUnit(UNIT), /^Restart=on-failure$/m);
});

/**
 * The text is the reason that the test runner shows for the skip; false lets the test run. An
 * error is set when the program couldn't be started.
 */
function noSystemd(): string | false {
  return spawnSync('systemd-analyze', ['--version']).error ? 'systemd-analyze is not installed here' : false;
}

test('the run starts at login as long as its unit is wanted, and keeps the settings it was given', async (t) => {
  const { context, asked } = boot(testFolder(t));
  assert.equal(await setEntryAtLogin(context, true), true);
  // This link is what has systemd start the unit at login.
  assert.equal(readlinkSync(wantedBy(unitFile(context))), unitFile(context));
  // Stands for a unit written when the app was in another place. startByEntry must put in the
  // present program, yet keep the settings file that the old unit names.
  writeFileSync(unitFile(context), bootUnit({ ...UNIT, words: ['/old/place'], settings: '/run & co.json' }));
  assert.equal(await startByEntry(context), 'running');
  const unit = readFileSync(unitFile(context), 'utf8');
  assert.deepEqual([settingsIn(unit), unit.includes('/old/place')], ['/run & co.json', false]);
  // The answer is the new state, not whether the call worked. The unit file outlives the change,
  // and goes only with stopByEntry.
  assert.equal(await setEntryAtLogin(context, false), false);
  assert(existsSync(unitFile(context)));
  await stopByEntry(context, true);
  assert(!existsSync(unitFile(context)));
  assert.deepEqual(asked.slice(-2), ['systemctl --user daemon-reload', 'systemctl --user stop run.service']);

  // Where the user's systemd can't be reached, the run is left to the next login and no further
  // call is made.
  const away = boot(testFolder(t), { 'show-environment': { ok: false } });
  assert.equal(await startByEntry(away.context), 'at-login');
  assert.deepEqual(away.asked, ['systemctl --user show-environment']);
});

test('start-at-boot sets up one entry, and says what it could not do itself', async (t) => {
  const folder = testFolder(t);
  // readRunSettings refuses the first of these files and takes the second.
  writeFileSync(join(folder, 'run.json5'), '{ "paths": [] }');
  writeFileSync(join(folder, 'settings.json'), '{ "path": ["/usr/bin"] }');

  const wrong = boot(folder);
  const refused = await startAtBoot(['--settings', 'run.json5'], wrong.context);
  // The empty list of calls shows that the settings are checked before systemd is asked. 78 is
  // also the exit code after which the unit isn't started again.
  assert.deepEqual([refused.exitCode, refused.stdout, wrong.asked], [78, '', []]);
  assert.match(refused.stderr, /^Ambrovex could not use the settings file /);

  const bare = boot(folder, { 'show-environment': { ok: false } });
  assert.equal((await startAtBoot([], bare.context)).exitCode, 1);
  assert.deepEqual(
    [bare.asked, existsSync(bare.context.unitsDir)],
    [['systemctl --user show-environment'], false],
  );

  // The refused lingering matters for the setup, and the answer to show-user only for --off at the
  // end.
  const { context, asked } = boot(folder, { 'enable-linger': { ok: false }, 'show-user': { output: 'yes' } });
  // The test's own process now holds the data folder. No answer names it as the unit's main
  // process, so it counts as another open copy.
  const letGo = holdDataFolder(folder);
  const set = await startAtBoot(['--settings', 'settings.json'], context);
  assert.match(set.stdout, /\nsudo loginctl enable-linger ada\nAmbrovex is open here now.*\n.*journalctl/);
  assert.equal(settingsIn(readFileSync(unitFile(context), 'utf8')), join(folder, 'settings.json'));
  assert(!asked.some((line) => /start|restart/.test(line)), 'an app that is open stays');
  assert(entryAtLogin(context));

  // The holder is the same, but systemd now gives its number as the unit's main process, so it is
  // restarted.
  const own = boot(folder, { MainPID: { output: String(process.pid) } });
  await startAtBoot([], own.context);
  assert(own.asked.includes('systemctl --user restart run.service'));
  // Both contexts share one folder and so one unit file. Setting up again without a settings file
  // drops the earlier one.
  assert.equal(settingsIn(readFileSync(unitFile(context), 'utf8')), undefined, 'the second time counts');
  letGo?.();

  assert.match((await startAtBoot(['--off'], context)).stdout, /\nsudo loginctl disable-linger ada\n$/);
  assert.deepEqual([existsSync(unitFile(context)), entryAtLogin(context)], [false, false]);
  // With the entry gone, undo returns before it asks systemd anything.
  assert.match((await startAtBoot(['--off'], context)).stdout, /it didn’t before/);
});
