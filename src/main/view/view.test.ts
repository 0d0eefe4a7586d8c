/*
 * Plays several computers in one process, each a Shell on a data folder, and joins a view to a
 * headless home through a pairing link. Requests go in through a shell's `dispatch`; what a shell
 * does to its windows lands in the arrays that `program` fills, and `until` polls them because
 * pushes and restarts come in their own time. The steps within a test build on each other, so
 * their order matters.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { PATIENCE_MS } from '../../../test/standins/patience.ts';
import { testFolder, testHost } from '../../../test/standins/testCore.ts';
import { asActor } from '../../core/actor.ts';
import type { HostCapabilities } from '../../core/host.ts';
import { type Core, startCore } from '../../core/index.ts';
import { appUpdates } from '../../core/update/appUpdates.ts';
import { NO_CREW } from '../../core/update/crewWork.ts';
import { CONTRACT_CHANGES } from '../../shared/contract/contractChanges.ts';
import { DEFAULT_APPEARANCE } from '../../shared/records/appearance.ts';
import { runLinkCommand } from '../link/linkCommand.ts';
import { Shell } from '../shell.ts';
import type { ShellPush } from '../windowEvents.ts';

/**
 * Looks again every 5 ms or so, and fails with the source text of `look` once the patience is
 * over. Zero, false and an empty string count as not there yet, so a look compares instead of
 * returning a bare count.
 */
async function until<Found>(look: () => Found | undefined | false): Promise<Found> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(5)) {
    const found = look();
    if (found) return found;
  }
  throw new Error(`It never came: ${look}`);
}

/** A whole program but for its windows, which the test plays. */
function program(
  t: TestContext,
  headless = false,
  host: HostCapabilities = testHost(join(testFolder(t), 'data')),
) {
  const pushes: ShellPush[] = [];
  // A restart or relaunch is only written down, in order, and the process goes on. That lets a
  // test tell the two apart and still use the same shell afterwards.
  const did: string[] = [];
  const pages: string[] = [];
  const cores: Core[] = [];
  const shell = new Shell({
    ...{ app: host.app, headless },
    startCore: async () => {
      const core = await startCore(host);
      // Counts the cores that this computer started, so that a test can prove that a view ran
      // without one.
      cores.push(core);
      return core;
    },
    tell: (...push) => pushes.push(push),
    windows: {
      restart: () => did.push('restart'),
      relaunch: () => did.push('relaunch'),
      openPage: async (url) => void pages.push(url),
      updates: () => appUpdates({ host, crew: NO_CREW, openPage: async () => {}, now: Date.now }),
      speak: () => {},
    },
    link: { retryMs: [20] },
  });
  // This runs even where a test has disposed the shell itself, so `dispose` has to bear a second
  // call.
  t.after(() => shell.dispose());
  const heard = (channel: string) =>
    pushes.flatMap(([name, payload]) => (name === channel ? [payload as unknown] : []));
  return { shell, host, did, pages, cores, heard };
}

test('a window shows another computer, follows it, and is home again once it is removed', async (t) => {
  const home = program(t, true);
  const view = program(t);
  await Promise.all([home.shell.start(), view.shell.start()]);
  const { stdout: link, exitCode } = await runLinkCommand([], {
    kind: 'switch',
    dir: home.host.app.userDataDir,
  });
  assert.equal(exitCode, 0);

  assert.deepEqual(await view.shell.join(''), { ok: false, refused: 'not-a-link' });
  // The computer's own link throws, where text that is no link gives a refusal as a result. Hence
  // `rejects` here and a compared value above.
  const { stdout: own } = await runLinkCommand([], { kind: 'switch', dir: view.host.app.userDataDir });
  await assert.rejects(view.shell.join(own), /shows its steerwright already/);
  // The same link used twice at once: one join wins, the other is turned away without spoiling it,
  // and a single restart follows.
  const joins = await Promise.all([view.shell.join(link), view.shell.join(link)]);
  assert.deepEqual(joins, [{ ok: true }, { ok: false, refused: 'other' }]);
  const place = () => {
    const thisMac = view.shell.thisMac();
    return thisMac.role === 'view' ? thisMac : undefined;
  };
  await until(() => place()?.contact === 'in-reach');
  await until(() => view.did.length === 1);
  assert.deepEqual(view.did, ['restart']);
  const devices = await view.shell.dispatch('amx:devices:list', []);
  assert.deepEqual(
    devices.map(({ kind, inReach, controlling }) => [kind, inReach, controlling]),
    [['mac', true, true]],
  );

  const running = home.shell.core?.services.devices.versions().map(({ role, version }) => [role, version]);
  assert.deepEqual(running, [['view', view.host.app.version]]);

  assert.equal(home.shell.core?.services.preferences.get().panels.enabled, true);
  await until(() => view.shell.preferences?.get().panels.enabled);

  // What the home tells arrives once; how each window looks is its own.
  const core = home.shell.core;
  assert(core);
  core.events.emit('amx:event', { type: 'steerwright_note', text: 'ahoy' });
  await until(() => view.heard('amx:event').length === 1);
  const light = { ...DEFAULT_APPEARANCE, theme: 'light' } as const;
  await view.shell.dispatch('amx:settings:appearance:set', [light]);
  assert.equal((await view.shell.dispatch('amx:settings:appearance:get', [])).theme, 'light');
  assert.equal(core.services.preferences.get().appearance.theme, 'dark');
  core.services.preferences.setTheme('dark');
  // The request in between gives the home's theme change time to arrive. Without it the next check
  // could pass merely by being early.
  await view.shell.dispatch('amx:cards:list', []);
  assert.equal(view.shell.preferences?.get().appearance.theme, 'light');

  // The home has this computer's window change what it keeps as its own.
  const [{ id = '' } = {}] = devices;
  const changed = await core.services.viewWindows.change(id, 'amx:settings:appearance:set', [
    DEFAULT_APPEARANCE,
  ]);
  assert.deepEqual(changed?.from, light);
  assert.deepEqual(changed?.to, DEFAULT_APPEARANCE);
  const window = { deviceId: id, name: 'Studio' };
  // `window` names the view by its device id, so what the steerwright asks of the home's core is
  // read and changed in that window, and the home's own theme stays dark.
  const steerwright = { kind: 'steerwright', wake: 'captain', evidence: 'asked', window } as const;
  const read = await core.dispatch('amx:settings:appearance:get', [], steerwright);
  await view.shell.dispatch('amx:settings:appearance:set', [{ ...read, size: 150 }]);
  const theme = { ...steerwright, action: 'theme' };
  // This writes back the whole appearance as it was read, with the old size in it. Only what
  // differs from that reading is taken over: the theme turns light, and the 150 set in the
  // meantime survives.
  await core.dispatch('amx:settings:appearance:set', [{ ...read, theme: 'light' }], theme);
  const { size, theme: worn } = await view.shell.dispatch('amx:settings:appearance:get', []);
  assert.deepEqual([size, worn], [150, 'light'], 'what the person changed there meanwhile stays');
  assert.equal(core.services.preferences.get().appearance.theme, 'dark');
  const { panels, layout } = await core.dispatch('amx:settings:panel-places:get', [], steerwright);
  assert.deepEqual(
    [panels.length > 0, layout],
    [true, await view.shell.dispatch('amx:settings:layout:get', [])],
  );
  // Secrets stay with the home: the view answers this one itself, with an error that names the
  // computer to go to.
  await assert.rejects(view.shell.dispatch('amx:secrets:view', []), /^Error: Secrets is on /);

  // A page that somebody asks for there opens where they are.
  core.events.emit('amx:app:open-page', { url: 'https://code.example/' });
  await until(() => view.pages.length === 1);

  // A sign-in that waits on the home's own port is answered here. On one computer the two share it by their addresses.
  const led: (string | undefined)[] = [];
  const waiting = createServer(({ url }, response) => {
    led.push(url);
    response.end('Signed in');
  }).listen(0, '127.0.0.1');
  await once(waiting, 'listening');
  const bound = waiting.address();
  assert(typeof bound === 'object' && bound);
  const ended = new AbortController();
  // The captain acts from the view here, which is why the provider's page opens there and not on
  // the home.
  await asActor({ kind: 'captain', view: id, viewChanges: CONTRACT_CHANGES.names }, () =>
    core.services.pages.openSignInPage('https://provider.example/', {
      port: bound.port,
      ended: ended.signal,
    }),
  );
  await until(() => view.pages.at(-1) === 'https://provider.example/');
  // Goes to the view's listener on ::1, which hands the path to the home; the home asks the
  // waiting server, and its answer comes back the same way. The query has to arrive unchanged.
  const answer = await fetch(`http://[::1]:${bound.port}/callback?code=1`);
  assert.deepEqual([await answer.text(), led], ['Signed in', ['/callback?code=1']]);
  ended.abort();
  waiting.close();

  await home.shell.dispatch('amx:devices:remove', [id]);
  await until(() => view.did.length === 2);
  assert.deepEqual(view.did, ['restart', 'relaunch'], 'no process starts a second core');
  assert.equal(view.cores.length, 1);
  // Stands for the program after its relaunch: a new shell on the same data folder knows why it
  // left before it is started.
  const next = new Shell({ app: view.host.app, startCore: async () => core, tell: () => {} });
  const { left } = next.thisMac() as { left?: { reason: string } };
  assert.equal(left?.reason, 'removed');
});

test('a view that starts again needs no core of its own, and leaves a home that is away', async (t) => {
  const home = program(t, true);
  const first = program(t);
  await home.shell.start();
  const { stdout: link } = await runLinkCommand([], { kind: 'switch', dir: home.host.app.userDataDir });
  assert.deepEqual(await first.shell.join(link), { ok: true });
  await first.shell.dispose();

  // Takes over the host of the first shell, and with it the data folder in which the join was
  // kept.
  const view = program(t, false, first.host);
  await view.shell.start();
  const place = () => view.shell.thisMac();
  const contact = () => {
    const thisMac = place();
    return thisMac.role === 'view' ? thisMac.contact : undefined;
  };
  // What a window reads as it opens waits for the first contact.
  assert.deepEqual(await view.shell.dispatch('amx:cards:list', []), []);
  assert.equal(contact(), 'in-reach');
  const [{ id = '' } = {}] = await view.shell.dispatch('amx:devices:list', []);
  // Taken right before the home goes, so only a time noted from then on can pass the check below.
  const before = Date.now();
  await home.shell.dispose();
  const seen = JSON.parse(readFileSync(join(home.host.app.userDataDir, 'devices/seen.json'), 'utf8'));
  assert(seen[id] >= before, 'the home still knows when once it starts again');
  await until(() => contact() === 'closed');
  await assert.rejects(
    view.shell.dispatch('amx:settings:notifications:set', [true]),
    /is out of reach since/,
  );
  // Neither the start nor the loss of the home made the view start a core.
  assert.deepEqual(view.cores, []);

  await view.shell.leave();
  await until(() => view.did.length === 1);
  // Leaving starts the first core of this process, so a restart of the windows is enough. In the
  // test above a core had already run, and it took a relaunch.
  assert.deepEqual([view.did, view.cores.length], [['restart'], 1]);
  const { left } = place() as { left?: object };
  // The home is away and can't be told, so it still lists this computer. The name is blanked to
  // keep it out of the comparison.
  assert.deepEqual({ ...left, name: '' }, { name: '', reason: 'left', stillListed: true });
  assert.deepEqual(await view.shell.dispatch('amx:devices:list', []), []);
});
