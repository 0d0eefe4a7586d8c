import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserReturned } from '../src/core/browser/captain/captainHands.ts';
import { pictureToMark } from '../src/core/browser/captain/pictureToMark.ts';
import { createBrowsers } from '../src/core/browser/createBrowsers.ts';
import { appPathsFor } from '../src/core/common/paths.ts';
import { AgentPrograms } from '../src/core/processes/agentPrograms.ts';
import { TaskBrowserHost } from '../src/main/webview/taskBrowser/taskBrowserHost.ts';
import type { TaskBrowserFact, TaskBrowserInput } from '../src/shared/browser/taskBrowser.ts';
import { PATIENCE_MS } from './standins/patience.ts';

/** What the captain brings to the site, and what it gives them: none of it is the crewmate's. */
const CARD = '4242 4242 4242 4242';
const CODE = 'c0de-of-the-sign-in';
const COOKIE = 'cookie-of-the-captain';
const KEY = 'sk-ant-api03-aKeyThatTheSiteShows0123456789';
const THEIRS = [CARD, CODE, COOKIE, KEY];

/** A site with an account: signing in leads through an address with a code to a page with a key and a card. */
async function siteHere(t: TestContext) {
  const log: string[] = [];
  const answer = ({ method, url = '', headers }: IncomingMessage, response: ServerResponse) => {
    log.push(`${method} ${url}`);
    const isSignedIn = headers.cookie?.includes(COOKIE) === true;
    const page = (body: string, more = {}) =>
      response
        .writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', ...more })
        .end(`<!doctype html><title>Shop</title><body style="margin:0">${body}`);
    if (url.startsWith('/sign-in')) return response.writeHead(303, { Location: `/back?code=${CODE}` }).end();
    if (url.startsWith('/back')) {
      const cookie = `session=${COOKIE}; Path=/; Max-Age=9999`;
      return response.writeHead(303, { Location: `/account?code=${CODE}`, 'Set-Cookie': cookie }).end();
    }
    if (url.startsWith('/account')) {
      return page(
        `<h1>${isSignedIn ? 'Hello, captain' : 'Nobody'}</h1><p>Your key: <b>${KEY}</b></p><a href="/pay?code=${CODE}">Pay</a>`,
      );
    }
    if (url.startsWith('/work.js'))
      return response.writeHead(200, { 'Content-Type': 'text/javascript' }).end('fetch("/from-worker")');
    if (url.startsWith('/pay')) {
      return page(
        `<h1>Pay${isSignedIn ? ' as the captain' : ''}</h1><input aria-label="Card" style="position:absolute;left:100px;top:100px;width:300px;height:40px">`,
      );
    }
    return page(
      `<h1>Shop${isSignedIn ? ' of the captain' : ''}</h1><form action="/sign-in" method="post"><button style="position:absolute;left:100px;top:100px;width:200px;height:50px">Sign in</button></form><script>new Worker('/work.js')</script>`,
    );
  };
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const address = server.address();
  assert(typeof address === 'object' && address);
  return { log, site: `localhost:${address.port}` };
}

function browsersHere(t: TestContext, folder: string) {
  const paths = appPathsFor(folder);
  const returned: BrowserReturned[] = [];
  const lines: string[] = [];
  const closing = new AsyncDisposableStack();
  const engine = new TaskBrowserHost({
    ...{ env: process.env, platform: 'linux', scratch: join(folder, 'scratch'), kept: join(folder, 'kept') },
  });
  const { taskBrowsers: home } = createBrowsers(
    {
      host: { taskBrowser: engine },
      ...{ paths, closing, agentPrograms: new AgentPrograms(), ticker: { now: Date.now } },
      settings: { get: ({ fallback }) => fallback, set: () => {} },
      tasks: { get: () => undefined, refreshPresentation: () => {} },
      events: { emit: () => {} },
      broadcastEvent: (event) => lines.push(JSON.stringify(event)),
    },
    () => ({
      browserNews: {
        returned: (_, one) => returned.push(one),
        unanswered: () => {},
        withdrawn: () => {},
      },
      crewShellOf: () => undefined,
    }),
  );
  assert(home);
  t.after(() => closing.disposeAsync());
  const signal = new AbortController().signal;
  /** Everything that the crewmate of a task was ever answered. */
  const heard: string[] = [];
  const ask = async (task: string, op: string, input: object): Promise<string> => {
    const call = {
      ...{ task, op: `browser.${op}`, input, cwd: folder, signal, timeLeft: undefined },
      id: `${heard.length}`,
    };
    const answer = JSON.stringify(await home.ops.serves(call as never));
    heard.push(answer);
    return answer;
  };
  const fact = (task: string): Extract<TaskBrowserFact, { state: 'open' }> => {
    const found = home.browsers.fact(task);
    assert(found?.state === 'open');
    return found;
  };
  const until = async (isSo: () => boolean | Promise<boolean>, what: string) => {
    for (const end = Date.now() + PATIENCE_MS; !(await isSo()); await sleep(20)) {
      if (Date.now() > end) assert.fail(`Never: ${what}`);
    }
  };
  return { paths, home, closing, returned, lines, heard, ask, fact, until };
}

const press = (x: number, y: number): TaskBrowserInput[] =>
  (['down', 'up'] as const).map((type) => ({
    ...{ kind: 'pointer', type, x, y, button: 'left', clickCount: 1, modifiers: 0 },
  }));

test('what the captain brings to a task’s page stays theirs, and a sign-in that they keep serves later tasks', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'handover-'));
  const { site, log } = await siteHere(t);
  const printed: string[] = [];
  for (const name of ['log', 'warn', 'error'] as const)
    t.mock.method(console, name, (...words: unknown[]) => void printed.push(words.map(String).join(' ')));
  const { home, returned, lines, heard, ask, fact, until } = browsersHere(t, folder);
  const { hands, browsers, signIns, profile } = home;

  await ask('a', 'navigate', { url: `http://${site}/` });
  await until(() => log.includes('GET /from-worker'), 'the page’s worker works');
  const frames: unknown[] = [];
  home.feed.watch('a', { show: (frame) => void frames.push(frame), onGone: () => {} });
  const waiting = ask('a', 'inspect', { waitFor: 'Hello' });
  await until(() => fact('a').did?.startsWith('waited') === true, 'a wait runs');
  const handle = hands.requestHelp('a', { signIn: true, after: 'Order the pump.' });
  assert(handle);
  assert.deepEqual(await hands.takeControl('a', handle), { ok: true });
  assert.match(await waiting, /captain took/);
  assert.equal(fact('a').kept, true);
  await until(() => frames.length > 0, 'a picture for the captain');
  await hands.input('a', handle, press(200, 125));
  await until(() => fact('a').url.includes('/account'), 'signed in');
  assert.match(await ask('a', 'inspect', {}), /captain has/);
  assert.deepEqual(
    await hands.returnControl('a', handle, { keep: { site: fact('a').keepAs ?? site, automatic: false } }),
    { ok: true },
  );
  assert.equal(returned[0]?.after, 'Order the pump.');

  for (const input of [{}, { find: 'key' }, { find: KEY }, { show: 'network' }, { show: 'console' }])
    await ask('a', 'inspect', input);
  assert.match(heard.at(-5) ?? '', /Hello, captain/);
  assert.match(await ask('a', 'capture', {}), /shows a key/);
  await ask('a', 'pages', {});
  await ask('a', 'navigate', { url: `http://${site}/pay` });

  // The captain fills in their card, and no picture tells one card from another.
  const pictures: Buffer[] = [];
  const toMark: Buffer[] = [];
  for (const card of [CARD, '5555 5555 5555 4444']) {
    await hands.takeControl('a', handle);
    const taken = browsers.current('a');
    assert(taken);
    await browsers.resize(taken, { width: 1600, height: 700 });
    await hands.input('a', handle, press(250, 120));
    await hands.input('a', handle, [
      { kind: 'key', type: 'down', key: 'a', code: 'KeyA', keyCode: 65, modifiers: 2 },
    ]);
    await hands.input('a', handle, [{ kind: 'text', text: card }]);
    const typed = () =>
      browsers.current('a')?.selected.page.evaluate("document.querySelector('input').value");
    await until(async () => (await typed()) === card, `typed ${card}`);
    await hands.returnControl('a', handle);
    await ask('a', 'inspect', {});
    const saved = /"path":"([^"]+)"/.exec(await ask('a', 'capture', {}))?.[1];
    assert(saved, heard.at(-1));
    pictures.push(readFileSync(saved));
    toMark.push((await pictureToMark(taken)) ?? assert.fail('no picture to mark'));
    assert.equal(toMark[0]?.readUInt32BE(16), 1280, 'the page is its crewmate’s size again');
  }
  assert(pictures[0]?.equals(pictures[1] ?? Buffer.alloc(0)), 'a picture shows the card');
  assert(toMark[0]?.equals(toMark[1] ?? Buffer.alloc(0)), 'a picture with marks shows the card');
  await ask('a', 'navigate', { go: 'reload' });

  // Another task: by the captain's click, and later by the rule.
  await ask('b', 'navigate', { url: `http://${site}/` });
  assert.doesNotMatch(heard.at(-1) ?? '', /of the captain/);
  const second = hands.requestHelp('b', { signIn: true });
  assert(second && fact('b').offer);
  assert.deepEqual(await hands.grantSavedSignIn('b', second), { ok: true });
  assert.match(await ask('b', 'inspect', {}), /Shop of the captain/);
  const [entry] = signIns.records();
  assert(entry && signIns.setRule(entry.site, entry.id, true));
  assert.match(await ask('c', 'navigate', { url: `http://${site}/` }), /Shop of the captain/);

  await profile.remove(entry.site);
  assert.doesNotMatch(await ask('c', 'navigate', { go: 'reload' }), /of the captain/);
  assert.equal(log.filter((line) => line === 'POST /sign-in').length, 1);

  const told = [...heard, ...lines, ...printed].join('\n');
  for (const secret of THEIRS)
    assert(!told.replaceAll(`No line holds \\"${KEY}\\"`, '').includes(secret), secret);
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
});
