/*
 * Checks how tasks' browsers are opened, shared out, stopped and remembered, with a scripted
 * engine in place of a real one. `taskBrowsersHere` hands out the browsers along with what the
 * tests watch or steer: the notes, the guards, the clock and the folder. Time passes only as a
 * test moves `time.now`, so idle limits are reached without waiting.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { ScriptedEngine } from '../../../test/standins/scriptedBrowser.ts';
import { taskBrowsersHere } from '../../../test/standins/taskBrowsersHere.ts';
import { keptPagesIn } from './keptPages.ts';
import { portOwners } from './starts/localPort.ts';
import { BrowsersFullError, type GuardOwner, TASK_BROWSER_IDLE_MS } from './taskBrowsers.ts';

const SITE = 'http://localhost:5173';
const SITES = { [`${SITE}/`]: { title: 'Home' }, [`${SITE}/signup`]: { title: 'Sign up' } };

function opening(url = `${SITE}/`) {
  return { url, origin: SITE, note: `opened its browser at ${SITE}` };
}

test('as many browsers are open as there may be, also when all are asked for at once', async () => {
  const engine = new ScriptedEngine(SITES);
  const { browsers, notes } = taskBrowsersHere(engine);
  const tasks = ['a', 'b', 'c', 'd', 'e', 'f'];
  // All six ask before any has its browser, so those still opening must count towards the limit
  // too: four open and two are refused.
  const opened = await Promise.allSettled(tasks.map((task) => browsers.open(task, opening())));
  const refused = opened.filter((one) => one.status === 'rejected');
  assert.deepEqual(
    refused.map(({ reason }) => [reason instanceof BrowsersFullError, reason.message]),
    Array(2).fill([true, 'Four task browsers are already open on this computer']),
  );
  assert.equal(browsers.openCount, 4);
  assert.equal(notes.length, 4);
  const first = browsers.current('a');
  assert(first);
  // One place is given up and taken again: 4 - 1 + 1 = 4 pages.
  await browsers.stop(first, 'crewmate');
  await browsers.open('e', opening());
  assert.equal(engine.openPages.length, 4);
});

test('an engine that fails leaves no guard and keeps no place', async () => {
  const engine = new ScriptedEngine();
  // With a single place, the last `open` would be refused if the failed one still held it.
  const { browsers, guards } = taskBrowsersHere(engine, { max: 1 });
  engine.opens = Promise.reject(new Error('no browser here'));
  await assert.rejects(browsers.open('a', opening()), /no browser here/);
  assert.deepEqual(guards, [{ closed: true }]);
  assert.equal(browsers.fact('a'), undefined);
  engine.opens = Promise.resolve();
  await browsers.open('a', opening());
});

test('each stop says why: to the captain, to the record and to the next command', async () => {
  const engine = new ScriptedEngine(SITES);
  const { browsers, notes, time, guards } = taskBrowsersHere(engine);
  // For each reason: what brings the stop about, the words for the task's next command, and the
  // note to the captain. A closed task has nobody left to tell, so both are undefined.
  const stops = {
    captain: [() => browsers.stopByCaptain('t'), 'was stopped by the captain', 'you stopped its browser'],
    idle: [
      () => {
        // Exactly the limit, so reaching it is enough to be stopped.
        time.now += TASK_BROWSER_IDLE_MS;
        return browsers.stopIdle();
      },
      'was stopped after 30 minutes unused',
      'its browser stopped after 30 minutes unused',
    ],
    gone: [
      () => {
        engine.openPages[0]?.end('crashed');
        // The end of the page is handled after the call, so the event loop gets a turn before
        // anything is checked.
        return nextTurn();
      },
      'stopped working (crashed)',
      'its browser stopped working and was closed',
    ],
    'task-closed': [() => browsers.closeTask('t'), undefined, undefined],
  } as const;
  for (const [stopped, [stop, words, note]] of Object.entries(stops)) {
    const browser = await browsers.open('t', opening());
    // Moves away from the address it opened with, so the record has to show the last page and not
    // the first.
    await browser.selected.page.load(`${SITE}/signup`);
    // Opening writes a note as well; emptied in place, the list then holds only what the stop
    // adds.
    notes.length = 0;
    await stop();
    const fact = browsers.fact('t');
    assert(fact?.state === 'stopped');
    assert.deepEqual([fact.stopped, fact.site, fact.url], [stopped, 'localhost:5173', `${SITE}/signup`]);
    assert.equal(browsers.stopWords('t'), words);
    assert.deepEqual(notes, note === undefined ? [] : [`t: ${note}`]);
    // The list grows with each round, so this also covers the guards of the browsers before.
    assert(guards.every(({ closed }) => closed));
  }
  assert.deepEqual(await browsers.stopByCaptain('t'), {
    ok: false,
    text: "This task's browser is not running.",
  });
});

test('a browser in the captain’s hands is in use, and a command that runs ends as they take it', async () => {
  const engine = new ScriptedEngine(SITES);
  const { browsers, time } = taskBrowsersHere(engine);
  const browser = await browsers.open('t', opening());
  const command = browsers.inTurn(
    't',
    (signal) => new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  );
  // Listens for the rejection before the browser is handed over, so that it doesn't go unhandled.
  const ended = assert.rejects(command, { name: 'CommandEndedError' });
  await nextTurn();
  browsers.handTo(browser, 'captain');
  await ended;
  // The browser has now gone unused for the whole limit, and only the captain's hold keeps it
  // open.
  time.now += TASK_BROWSER_IDLE_MS;
  await browsers.stopIdle();
  assert(browsers.isLive(browser));
  // The clock stays where it is. Counted from the last command, the browser would be due at once;
  // counted from the handing back, no time has passed.
  browsers.handTo(browser, undefined);
  await browsers.stopIdle();
  assert(browsers.isLive(browser), 'the time begins anew as they hand it back');
});

test('what a page opens joins its browser, and leaves it without the others', async () => {
  const engine = new ScriptedEngine({ ...SITES, 'https://pay.example/': { title: 'Pay' } });
  const { browsers } = taskBrowsersHere(engine);
  const browser = await browsers.open('t', opening());
  const [first] = engine.pages;
  assert(first);
  await first.load(`${SITE}/`);
  const second = await first.opensPage('https://pay.example/');
  assert(second);
  const fact = browsers.fact('t');
  assert(fact?.state === 'open');
  // The new page is selected at once, so site and page number are those of the second.
  assert.deepEqual([fact.site, fact.page, fact.pages?.length], ['pay.example', 2, 2]);
  assert.equal(await first.opensPage('http://localhost:4000/'), undefined, 'another task’s port');
  second.end('closed itself');
  // With the selected page gone, the selection falls back to the one that is left.
  assert.equal(browser.selected, browser.pages[0]);
  assert(browsers.isOpen('t'));
  // One page is left, and seven more make eight, the most that a browser may have; the next is
  // refused.
  for (let pages = 1; pages < 8; pages += 1) assert(await first.opensPage('https://pay.example/'));
  assert.equal(await first.opensPage('https://pay.example/'), undefined, 'one page too many');
});

test('the next run knows which browsers were open as the app quit, until the task opens another', async () => {
  const engine = new ScriptedEngine(SITES);
  const { browsers, folder } = taskBrowsersHere(engine);
  for (const task of ['a', 'b']) await browsers.open(task, opening(`${SITE}/signup`));
  // Stopped before the app quits, so the next run must not report it as lost.
  await browsers.stopByCaptain('b');
  await browsers.closeAll();
  assert.equal(browsers.fact('a'), undefined);
  assert.equal(engine.openPages.length, 0);
  // Each call builds a new set over the same `quit.json`, as a new run of the app would.
  const next = () =>
    taskBrowsersHere(engine, { kept: keptPagesIn(join(folder, 'quit.json')), session: 'run-2' });
  const { browsers: later } = next();
  const fact = later.fact('a');
  assert(fact?.state === 'stopped');
  assert.deepEqual([fact.session, fact.stopped, fact.quit], ['run-1', 'gone', true]);
  assert.equal(later.fact('b'), undefined);
  await later.open('a', opening());
  // A third run finds nothing, since opening a browser for the task did away with its old record.
  assert.equal(next().browsers.fact('a'), undefined);
});

test("a page loses its port to another task's program, and is told whose each refused port is", async () => {
  const owners: GuardOwner[] = [];
  const program = createServer();
  let task = 't';
  let searches = 0;
  const { browsers } = taskBrowsersHere(new ScriptedEngine(SITES), {
    ownerOfPort: portOwners(() => {
      // Asked only about a process that holds the listening socket, so the count stays as it is
      // when the answer comes from what `portOwners` remembers.
      searches += 1;
      return task;
    }),
    startGuard: async (owner) => {
      // Keeps what the browser gives its guard, so the test can ask and report as the guard would.
      owners.push(owner);
      return { host: '127.0.0.1', port: 1, username: '', password: '', close: () => {} };
    },
  });
  const listen = (port: number) => once(program.listen(port, '127.0.0.1'), 'listening');
  // Port 0 lets the system pick a free one, which is read back below.
  await listen(0);
  const address = program.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  try {
    const browser = await browsers.open('t', { ...opening(), origin: `http://localhost:${port}` });
    const [guard] = owners;
    assert(guard);
    assert(guard.local('localhost', port));
    const before = searches;
    assert(guard.local('localhost', port) && searches === before, 'the same program was looked for again');
    // Waits until the port is released. Listening again makes a new socket, which has `portOwners`
    // look for the owner anew and find `other`.
    await promisify(program.close).call(program);
    task = 'other';
    await listen(port);
    assert(!guard.local('localhost', port));
    // One port that the browser had and lost, and one that it never opened: each gets its own
    // explanation, in this order.
    for (const refused of [port, 1]) guard.onRefused({ host: 'localhost', port: refused, kind: 'private' });
    const told = browser.notices.take(['refusals']).flatMap(({ texts }) => texts);
    assert.match(told[0] ?? '', /another task's program answers there now/);
    assert.match(told[1] ?? '', /localhost:1: a port of this computer that your browser has not opened/);
  } finally {
    // Runs after a failed check too, as a server that still listens would keep the test process
    // alive.
    program.close();
  }
});
