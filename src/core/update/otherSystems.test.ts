/*
 * Runs the Mac, Windows and Linux ways of updating through the update checker, with closures in
 * place of what would touch the system. The closures record calls and give the answers that a test
 * sets, so tests steer them by changing variables between steps. The order of steps matters, since
 * later asserts rest on what earlier installs left in the checker or the data folder. The Windows
 * and Linux tests fetch from a local server, while the Mac driver answers from memory.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { UpdateChannel } from '../../shared/records/updateChannel.ts';
import type { AllowedInstall, RefusedInstall } from '../host.ts';
import { createActiveMarks } from './activeMarks.ts';
import { NO_CREW } from './crewWork.ts';
import { type MacInstallation, macWay, StagedUpdateError } from './macWay.ts';
import { packageWay } from './packageWay.ts';
import { buildUpdateTarget } from './releases/updateTargets.ts';
import { createUpdateChecker } from './updateChecker.ts';
import type { UpdateWay } from './updateWay.ts';
import { handOverText, openedOnSwitch, windowsHandOverScript } from './windowsHandOver.ts';
import { windowsWay } from './windowsWay.ts';

/**
 * The channel lives in state, so a test can set it directly or through the checker, and ended
 * counts how often the app was told to end.
 */
function checkerOf(way: UpdateWay) {
  const state = { channel: 'alpha' as UpdateChannel, ended: 0 };
  const checker = createUpdateChecker({
    ...{ way, crew: NO_CREW, now: Date.now, openPage: async () => {} },
    channel: () => state.channel,
    saveChannel: (channel) => {
      state.channel = channel;
    },
    end: () => {
      state.ended += 1;
    },
  });
  return { checker, state };
}

test('a Mac copy installs what its own channel offers, once, and leaves what Homebrew owns to Homebrew', async (t) => {
  t.mock.method(console, 'error', () => {});
  // Measured against the running 0.5.0-alpha.9, the alpha offer is newer and the stable one older.
  const offers: Record<UpdateChannel, string> = { alpha: '0.5.1-alpha.11', stable: '0.4.1' };
  const did: string[] = [];
  let isBusy = true;
  let holds: Promise<void> | undefined;
  const mac = (installation: MacInstallation) =>
    checkerOf(
      macWay({
        ...{ version: '0.5.0-alpha.9', releasesUrl: 'https://example.com/' },
        marks: { next: () => undefined },
        driver: {
          installation,
          check: async (channel) => ({ version: offers[channel], releaseUrl: 'https://example.com/one' }),
          download: async ({ version }, _, signal) => {
            did.push(`download ${version}`);
            // A settled holds lets the download finish at once. One that never settles leaves only
            // the abort to end the race, and the next line turns that abort into a rejection.
            await Promise.race([holds, new Promise((resolve) => signal.addEventListener('abort', resolve))]);
            signal.throwIfAborted();
          },
          install: async (version) => {
            did.push(`install ${version}`);
            if (isBusy) throw new StagedUpdateError();
          },
        },
      }),
    );
  holds = Promise.resolve();
  const { checker, state } = mac({ kind: 'direct' });
  assert.equal((await checker.getStatus()).latestVersion, '0.5.1-alpha.11');
  assert.equal((await checker.install()).ok, false, 'the app did not end');
  isBusy = false;
  assert.deepEqual([await checker.install(), state.ended], [{ ok: true }, 1]);
  // One download for two installs: the first install threw StagedUpdateError, so macWay remembered
  // the version as staged and the second press skipped the fetch.
  const once = ['download 0.5.1-alpha.11', 'install 0.5.1-alpha.11', 'install 0.5.1-alpha.11'];
  assert.deepEqual(did.splice(0), once);

  const other = mac({ kind: 'direct' });
  await other.checker.getStatus();
  holds = new Promise(() => {});
  const pressed = other.checker.install();
  // Waits until the download has begun, so that the change of channel meets an install under way
  // and not one that has yet to start.
  while (did.length === 0) await new Promise(setImmediate);
  const stable = await other.checker.setChannel('stable');
  // The change of channel ended the held download, so the pressed install fails and the driver's
  // install is never reached.
  assert.deepEqual([(await pressed).ok, did], [false, ['download 0.5.1-alpha.11']]);
  assert.deepEqual([stable.latestVersion, stable.updateAvailable], ['0.4.1', false]);
  assert.match((await other.checker.checkNow()).notice ?? '', /without downgrading/);
  // An alpha version offered on the stable channel doesn't belong there, so the check ends in an
  // error instead of an offer.
  offers.stable = '0.6.0-alpha.1';
  assert.equal((await other.checker.checkNow()).phase, 'error');

  const brewed = await mac({ kind: 'homebrew', cask: 'ambrovex@alpha' }).checker.getStatus();
  assert.equal(brewed.upgradeCommand, 'brew update && brew upgrade --cask ambrovex@alpha');
  assert.equal(brewed.install, undefined);
});

/**
 * Serves the feed, the list of builds and one installer, whose checksum is taken from the very
 * content served so that the download passes its check. Only the stable channel is published,
 * which is why the tests that use it switch their state to stable.
 */
async function releaseServer(t: TestContext) {
  const content = 'installer';
  const sha256 = createHash('sha256').update(content).digest('hex');
  const target = buildUpdateTarget('0.2.0', 'a.zip', { sha256, sourceCommit: 'c0ffee' });
  const server = createServer((request, response) => {
    // The address comes from the request's own Host header, because the port is known only once
    // the server listens.
    const build = { url: `http://${request.headers.host}/setup.exe`, sha256 };
    const systems = { windows: { x64: { exe: build } }, linux: { [process.arch]: { deb: build } } };
    const channels = { stable: { version: '0.2.0', systems } };
    const files: Readonly<Record<string, string>> = {
      '/ambrovex-updates.json': JSON.stringify({ schemaVersion: 1, targets: { stable: target } }),
      '/ambrovex-builds.json': JSON.stringify({ channels }),
      '/setup.exe': content,
    };
    response.end(files[request.url ?? '']);
  });
  // Port 0 has the system pick a free one, so that test runs can't collide.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const address = server.address();
  const base = `http://127.0.0.1:${typeof address === 'object' ? address?.port : 0}/`;
  return { feedUrl: base, downloadBase: base, releasesUrl: base };
}

test('a copy is counted once a day and once a month, with reads that were answered', async (t) => {
  t.mock.method(console, 'error', () => {});
  const state = { at: '', isOffline: false };
  const said: (string | undefined)[] = [];
  const { checker } = checkerOf(
    macWay({
      ...{ version: '0.1.0', releasesUrl: 'https://example.com/' },
      marks: createActiveMarks(testFolder(t), () => Date.parse(state.at)),
      driver: {
        installation: { kind: 'direct' },
        check: async (_, mark) => {
          // Noted before the throw, so that the mark of a failed read is seen too.
          said.push(mark);
          if (state.isOffline) throw new Error('No network.');
          return undefined;
        },
        download: async () => {},
        install: async () => {},
      },
    }),
  );
  // Days begin at midnight Pacific time, which is 08:00 UTC in winter. So 07:59 on December 1 is
  // still November 30 there and has had its mark, while 08:00 opens a new day and month. That read
  // fails and marks nothing, so the one at 09:00 says both again; a day later only the day is new.
  for (const [at, isOffline, mark] of [
    ['2026-11-30T12:00:00Z', false, 'day, month'],
    ['2026-12-01T07:59:00Z', false, undefined],
    ['2026-12-01T08:00:00Z', true, 'day, month'],
    ['2026-12-01T09:00:00Z', false, 'day, month'],
    ['2026-12-02T09:00:00Z', false, 'day'],
  ] as const) {
    Object.assign(state, { at, isOffline });
    await checker.checkNow();
    assert.equal(said.at(-1), mark, at);
  }
});

async function windows(t: TestContext, handOver: (script: string) => Promise<boolean>) {
  const userDataDir = testFolder(t);
  const source = await releaseServer(t);
  // The folder's name has a space and an apostrophe, to put the quoting in the script to the test.
  const way = windowsWay({
    ...{ version: '0.1.0', source, userDataDir, handOver },
    ...{ executable: 'C:\\Ambrovex\\Ambrovex.exe', openedOn: "C:\\Ann's data" },
  });
  const { checker, state } = checkerOf(way);
  state.channel = 'stable';
  await checker.getStatus();
  return { checker, state, userDataDir };
}

test('on Windows the app ends only for an installer that will run, and a refused one changes nothing', async (t) => {
  const scripts: string[] = [];
  let isStarted = false;
  const { checker, state, userDataDir } = await windows(t, async (script) => {
    scripts.push(script);
    return isStarted;
  });
  const marker = join(userDataDir, 'update-channel.json');
  writeFileSync(marker, '{"schemaVersion":1,"channel":"stable","version":"0.1.0"}\n');
  const earlier = readFileSync(marker, 'utf8');
  // With the hand-over refused, the app goes on, the marker keeps its exact text and the
  // downloaded build is gone.
  assert.deepEqual(
    [
      (await checker.install()).ok,
      state.ended,
      readFileSync(marker, 'utf8'),
      existsSync(join(userDataDir, 'updates')),
    ],
    [false, 0, earlier, false],
  );
  isStarted = true;
  assert.deepEqual([await checker.install(), state.ended], [{ ok: true }, 1]);
  const script = scripts.at(-1) ?? '';
  // PowerShell reads a doubled apostrophe inside single quotes as one, and the inner double quotes
  // keep the path with its space a single argument.
  assert(script.includes(`'"--user-data-dir=C:\\Ann''s data"'`), script);
  assert.match(script, /-ArgumentList '--updated', '\/S' -Wait/);
  assert.equal(Buffer.from(handOverText(script), 'base64').toString('utf16le'), script);

  const handOver = { pid: 1, installer: 'i', executable: 'e', resultFile: 'r', page: 'l’app' };
  const plain = windowsHandOverScript({
    ...handOver,
    ...{ result: { from: '1', to: '2' }, marker: { file: 'm', earlier: null } },
  });
  // PowerShell takes the curly apostrophe for a single quote as well, so it must be doubled too.
  // Without openedOn the script names no data folder.
  assert(plain.includes("Start-Process 'l’’app'") && !plain.includes('--user-data-dir'));
  // The switch counts in either spelling and in capitals, but not without a value, nor after a
  // bare --, which ends the switches.
  const opened = [
    ['run', '--user-data-dir=C:\\data'],
    ['/USER-DATA-DIR=C:\\data'],
    ['--user-data-dir'],
    ['--', '--user-data-dir=C:\\data'],
  ].map(openedOnSwitch);
  assert.deepEqual(opened, ['C:\\data', 'C:\\data', undefined, undefined]);
});

test('a Linux package waits for the password no longer than the person, and says after a failure that it stayed', async (t) => {
  const userDataDir = testFolder(t);
  const source = await releaseServer(t);
  const did: string[] = [];
  // Replaced before each later press: ask reads the variable when it is called, so the newest
  // promise decides that install.
  let answer = Promise.withResolvers<AllowedInstall | RefusedInstall>();
  // Each call makes a new way and checker on the same data folder, as a restart of the app would,
  // so it finds what the last install left there.
  const start = async (version: string) => {
    const ask = async () => {
      did.push('ask');
      return answer.promise;
    };
    const way = packageWay({ version, source, userDataDir, installer: { ask, command: String } });
    const { checker, state } = checkerOf(way);
    state.channel = 'stable';
    return { checker, state, status: await checker.getStatus() };
  };
  const allowed: AllowedInstall = {
    ...{ ok: true, install: () => void did.push('install'), withdraw: () => void did.push('withdraw') },
  };
  const { checker, state, status } = await start('0.1.0');
  assert.equal(status.problem, undefined);
  const pressed = checker.install();
  while (did.length === 0) await new Promise(setImmediate);
  // Giving up settles the press while the password is still unanswered. The permission that comes
  // afterwards is withdrawn and installs nothing.
  await checker.later();
  assert.equal((await pressed).ok, false);
  answer.resolve(allowed);
  // Lets what waits on the answer run before did is read.
  await new Promise(setImmediate);
  assert.deepEqual([did.splice(0), state.ended], [['ask', 'withdraw'], 0]);

  answer = Promise.withResolvers();
  answer.resolve({ ok: false, reason: 'not-copied' });
  assert.match(JSON.stringify(await checker.install()), /disk has room/);
  answer = Promise.withResolvers();
  answer.resolve(allowed);
  assert.deepEqual([await checker.install(), state.ended], [{ ok: true }, 1]);
  // Starting again as 0.1.0 after an install that was let through means the version never changed,
  // so the status tells of a failure. Below, a start as 0.2.0 after the same install reports none.
  assert.match((await start('0.1.0')).status.problem ?? '', /The last installation failed/);
  assert(!existsSync(join(userDataDir, 'updates')));

  await (await start('0.1.0')).checker.install();
  assert.equal((await start('0.2.0')).status.problem, undefined);

  answer = Promise.withResolvers();
  answer.resolve({ ok: false, reason: 'no-dialog' });
  await (await start('0.1.0')).checker.install();
  assert(existsSync(join(userDataDir, 'updates')), 'the command that the person is to type names the file');
  // The start as the new version clears the build that was kept for the typed command.
  await start('0.2.0');
  assert(!existsSync(join(userDataDir, 'updates')));
});
