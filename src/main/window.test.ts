/*
 * Runs the whole app against a real browser that shows no window. Some tests open it inside the
 * test's own process through `openedWindow`, evaluate expressions in its page and ask again until
 * the expected value is there. Others start it as a separate process through `startApp`, follow it
 * by the files and the lock in its data folder, and end it with signals. Both helpers leave their
 * clean-up with the test context, so it also runs after a failed assertion.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { makePages } from '../../scripts/pages.ts';
import { PATIENCE_MS } from '../../test/standins/patience.ts';
import { Person } from '../../test/standins/person.ts';
import { testFolder, testHost } from '../../test/standins/testCore.ts';
import { unnamedPlaces } from '../../test/standins/unnamedPlaces.ts';
import { lockHolder } from './launch/folderLock.ts';
import { openApp } from './openApp.ts';
import { PRODUCTION_CSP } from './security/productionCsp.ts';
import { ChromiumWebView } from './webview/chromium/webView.ts';

/** The whole app in a browser that nobody sees, with someone who sits at its window. */
async function openedWindow(t: TestContext) {
  const folder = testFolder(t);
  const lines: string[] = [];
  const webView = new ChromiumWebView({
    profile: join(folder, 'browser'),
    headless: true,
    log: (line) => lines.push(line),
  });
  const outside: string[] = [];
  const app = await openApp({
    webView,
    packaged: true,
    pages: await makePages(),
    host: async () => testHost(join(folder, 'data')),
    // Addresses meant for the person's own browser are only collected, so a test can compare them
    // and nothing is opened.
    openPage: async (address) => void outside.push(address),
  });
  // Stands before the wait for `started`, so that the app is closed even when its start fails.
  t.after(() => app.close());
  await app.started;
  const [window] = webView.windows;
  assert(window);
  const person = new Person(window);
  /** Asks until the page answers so: it may be on its way. */
  const until = async (expression: string, expected: unknown = true) => {
    const end = performance.now() + PATIENCE_MS;
    // A read that fails counts as no answer yet, because the page may just be loading anew. A
    // value that never comes ends in an assertion that names the expression.
    while ((await person.read(expression).catch(() => undefined)) !== expected) {
      assert(performance.now() < end, `never: ${expression}`);
      await delay(50);
    }
  };
  await until(`Boolean(document.querySelector('#root')?.firstChild)`);
  return { app, webView, window, person, until, outside, lines };
}

const HEALTHY = 'window.ambrovex.app.healthcheck().then(({ ok }) => ok)';

test('the page reaches the core, runs no script but its own, and stays where it is', async (t) => {
  const { app, person, until, outside } = await openedWindow(t);
  assert.equal(await person.read(HEALTHY), true);
  const policy = `document.querySelector('meta[http-equiv="Content-Security-Policy"]').content`;
  // Keeps the first word of each directive: `default-src 'self'; img-src data:` gives
  // `default-src` and `img-src`. The comparison is thus about which directives there are and their
  // order, not about the sources they allow.
  const sources = (text: string) => text.split('; ').map((directive) => directive.split(' ')[0]);
  assert.deepEqual(sources(String(await person.read(policy))), sources(PRODUCTION_CSP));
  // An inline script runs while it is being appended if the policy lets it, so the value can be
  // read right afterwards.
  await person.read(`{
    const script = document.createElement('script');
    script.textContent = 'window.injected = true';
    document.body.append(script);
  }`);
  assert.equal(await person.read('window.injected ?? null'), null);

  const address = await person.read('location.href');
  // The one address that is expected outside comes last, so the others have been tried before it
  // arrives.
  for (const leave of [
    `location.href = 'https://code.example/'`,
    `location.href = 'file:///etc/passwd'`,
    `location.href = '/other.html'`,
    `open('https://code.example/')`,
    `open('https://github.com/a/b')`,
  ]) {
    await person.read(`{ ${leave}; }`);
  }
  while (outside.length === 0) await delay(10);
  assert.equal(await person.read('location.href'), address);
  assert.deepEqual(outside, ['https://github.com/a/b']);

  await person.read(`{
    window.heard = [];
    window.ambrovex.on((event) => heard.push(event.text));
  }`);
  // Three events with one letter each: the joined text is `abc` only if all arrive, once each and
  // in order.
  for (const text of 'abc')
    app.shell.core?.events.emit('amx:event', { type: 'assistant_delta', taskId: 't', text });
  await until(`heard.join('')`, 'abc');
});

test("a card's frame runs its own scripts, and finds neither the page nor its way to the program", async (t) => {
  const { person, until } = await openedWindow(t);
  // Four findings in one message: two names that should be `undefined`, the protocol, and `closed`
  // when reading the parent's document throws.
  const script = `parent.postMessage([typeof window.ambrovex, typeof window.ambrovexHost, location.protocol,
    (() => { try { return parent.document.title } catch { return 'closed' } })()].join(), '*')`;
  // The image can't load, so its `onerror` would post `inline` if the frame's policy allowed
  // inline handlers.
  const html = `<p>a card</p><script>${script}</script><img src=x onerror="parent.postMessage('inline', '*')">`;
  await person.read(`(async () => {
    window.said = [];
    addEventListener('message', ({ data }) => said.push(data));
    const { url } = await window.ambrovex.plugins.mountFrame({ kind: 'card', html: ${JSON.stringify(html)} });
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts');
    frame.src = url.replace(/^app-frame:\\/\\/([^/]+)/, 'https://$1.app-frame.invalid');
    document.body.append(frame);
  })()`);
  await until(`said.includes('undefined,undefined,https:,closed')`);
  // Asked only after the frame's script has spoken, so a frame that never loaded can't pass for
  // one that refused the handler.
  assert.equal(await person.read(`said.includes('inline')`), false);
});

test('a crashed page and a killed browser come back, each with its way to the core', async (t) => {
  const { webView, person, until, window } = await openedWindow(t);
  t.mock.method(console, 'error', () => {});
  // Listens before the crash is caused, since the new document could otherwise begin unheard. The
  // same order holds for the kill below.
  const begun = new Promise<void>((resolve) => window.on('document', () => resolve()));
  person.crashPage();
  await begun;
  await until(HEALTHY);

  const again = new Promise<void>((resolve) => window.on('document', () => resolve()));
  // Ends every process that this one has started, the browser among them, without giving it a
  // chance to shut down in order.
  for (const pid of childrenOf(process.pid)) process.kill(pid, 'SIGKILL');
  await again;
  await until(HEALTHY);
  // Both recoveries happen behind the window that was handed out at first, and no second one is
  // added.
  assert.deepEqual(webView.windows, [window]);
});

test('a window key reaches the page as its command, and a typed letter reaches what is typed into', async (t) => {
  const { person, until } = await openedWindow(t);
  await person.read(`{
    window.commands = [];
    window.ambrovex.keyboard.onCommand(({ command }) => commands.push(command));
    document.body.insertAdjacentHTML('beforeend', '<textarea id=field></textarea>');
    document.getElementById('field').focus();
  }`);
  // The plain letter goes to the field, the chord to the page as a command. The field is read only
  // after the command has arrived, so a `k` typed by the chord would show there as `kk`.
  await person.press('k');
  await person.press('Control+k');
  await until(`commands.join()`, 'commands.search');
  assert.equal(await person.read(`document.getElementById('field').value`), 'k');
});

test('a second start brings the first window forward, and every end leaves the folder free', async (t) => {
  await makePages();
  const folder = join(testFolder(t), 'new');
  const start = () => startApp(t, folder);
  // The child's output is ignored, so two files in its folder tell when it has come far enough.
  const isOpen = async () => {
    while (
      !existsSync(join(folder, 'launches/window')) ||
      !existsSync(join(folder, 'saved-data-format.json'))
    ) {
      await delay(20);
    }
  };
  const first = start();
  await isOpen();
  // The second process ends by itself with code 0, while the lock still names the first.
  assert.equal(await start().ended, 0);
  assert.deepEqual(lockHolder(folder), { pid: first.child.pid });
  first.child.kill('SIGTERM');
  assert.equal(await first.ended, 0);
  assert.equal(lockHolder(folder), null);
  assert.deepEqual(unnamedPlaces(folder), []);

  const killed = start();
  while (lockHolder(folder)?.pid !== killed.child.pid) await delay(20);
  await isOpen();
  // A process can't catch this signal, so it has no chance to give the lock back. The next start
  // must get the folder all the same.
  killed.child.kill('SIGKILL');
  await killed.ended;
  const next = start();
  while (lockHolder(folder)?.pid !== next.child.pid) await delay(20);
  next.child.kill('SIGTERM');
  assert.equal(await next.ended, 0);

  // Plain text in place of the database keeps the core from starting. The app must then end with
  // code 1 and still let go of the lock.
  writeFileSync(join(folder, 'steerwright.db'), 'not a database at all, whatever its name says');
  assert.equal(await start().ended, 1, 'a core that can not start ends the app');
  assert.equal(lockHolder(folder), null);
});

test('a start that is asked to stop while the browser opens no window ends well, and leaves the folder free', async (t) => {
  const folder = testFolder(t);
  const browser = join(folder, 'browser');
  // Takes the place of a browser that starts but never answers. `exec` turns the shell itself into
  // `sleep`, so ending that one process leaves no sleeper behind.
  writeFileSync(browser, '#!/bin/sh\nexec sleep 600', { mode: 0o700 });
  const data = join(folder, 'data');
  const { child, ended } = startApp(t, data, { AMBROVEX_BROWSER: browser });
  // The lock shows that the start is under way; a signal sent earlier could hit the process before
  // it has begun its work.
  while (lockHolder(data)?.pid !== child.pid) await delay(20);
  child.kill('SIGTERM');
  assert.equal(await ended, 0);
  assert.equal(lockHolder(data), null);
});

/** Starts the app as a process of its own, in a browser that nobody sees. */
function startApp(t: TestContext, folder: string, env: NodeJS.ProcessEnv = {}) {
  const entry = join(import.meta.dirname, 'index.ts');
  const child = spawn(process.execPath, [entry, '--headless', `--user-data-dir=${folder}`], {
    env: { ...process.env, SHELL: '', ...env },
    stdio: 'ignore',
  });
  t.after(() => child.kill('SIGKILL'));
  // Gives the exit code, or the signal's name when a signal ended the process. A 0 after `SIGTERM`
  // therefore means that the app handled the signal and left by itself; otherwise it would be
  // `SIGTERM`.
  const ended = new Promise((resolve) => child.on('exit', (code, signal) => resolve(code ?? signal)));
  return { child, ended };
}

/** The processes that a process has started itself. */
function childrenOf(pid: number): readonly number[] {
  // Linux lists the children of the main thread here with a space after each: `12 34 ` splits into
  // `12`, `34` and an empty piece. Without the filter that piece would become 0, and a kill of 0
  // hits the whole process group of the test.
  return readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean).map(Number);
}
