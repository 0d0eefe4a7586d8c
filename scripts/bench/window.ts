/*
 * Measures the app's window in a real headless browser: what it loads, how soon it paints, and how
 * quickly requests and events pass between program and page. Paint times are ratios to an empty
 * page in the bare browser, which takes the speed of the computer out of them. Requests and events
 * run in a plain page of their own, with scripts that time themselves inside it. The empty page,
 * the observed app and that plain page each have their own profile below one temporary root.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { Browser } from '../../src/main/webview/chromium/browser.ts';
import { launchBrowser } from '../../src/main/webview/chromium/launchBrowser.ts';
import { ChromiumWebView } from '../../src/main/webview/chromium/webView.ts';
import { Person } from '../../test/standins/person.ts';
import { atMost, type Figure, median } from '../figures.ts';
import { makePages } from '../pages.ts';
import { kilobytesBeforePage, paints } from './window/observedStart.ts';

const STARTS = 7;
const REQUESTS = 500;
/**
 * At 50 events a pass this makes 300 passes with 10 ms between them, so at least three seconds of
 * about 5,000 events a second.
 */
const EVENTS = 15_000;
const EVENTS_A_PASS = 50;
const PASS_MS = 10;

/** When the page was first painted, by the clock of the system. */
const FIRST_PAINT = `new Promise((resolve) => new PerformanceObserver((list) =>
  resolve(performance.timeOrigin + list.getEntries()[0].startTime)).observe({ type: 'paint', buffered: true }))`;

/**
 * Each request waits for the answer to the one before it, so a time holds one way there and back
 * and no queue.
 */
const REQUEST_TIMES = `(async () => {
  const times = [];
  while (times.length < ${REQUESTS}) {
    const start = performance.now();
    await host.request('nothing', []);
    times.push(performance.now() - start);
  }
  return times;
})()`;

/** Goes round and round in the page and notes how long each turn had to wait for the page's other work. */
const WATCH_TURNS = `{
  globalThis.numbers = [];
  globalThis.waits = [];
  host.listen('number', (number) => numbers.push(number));
  const { port1, port2 } = new MessageChannel();
  let last = performance.now();
  port1.onmessage = () => {
    waits.push(performance.now() - last);
    last = performance.now();
    port2.postMessage(0);
  };
  port2.postMessage(0);
}`;

export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const [emptyProfile, dataFolder] = [join(root, 'empty'), join(root, 'data')];
  try {
    const pages = await makePages();
    // No busy computer changes these two. Whoever must raise one says why.
    yield atMost(
      'window modules before its page is served',
      await kilobytesBeforePage(dataFolder),
      'kB',
      1_600,
    );
    const sizes = ['index.html', 'main.js'].map((file) => statSync(join(pages, 'window', file)).size);
    yield atMost('window page and script', sizes.reduce((sum, size) => sum + size, 0) / 1_000, 'kB', 1_250);

    // The first start of each makes its profile.
    await emptyPageMs(emptyProfile);
    await paints(dataFolder);
    const ratios: Record<'frame' | 'content' | 'npm', number[]> = { frame: [], content: [], npm: [] };
    for (let start = 0; start < STARTS; start++) {
      // Measured anew in each round, so that a slow spell of the computer weighs on both sides of
      // the ratio. With an empty page at 400 ms and a first frame at 560 ms, the round gives 1.4.
      const empty = await emptyPageMs(emptyProfile);
      const { frameMs, contentMs } = await paints(dataFolder);
      ratios.frame.push(frameMs / empty);
      ratios.content.push(contentMs / empty);
      ratios.npm.push((await paints(dataFolder, 'npm')).contentMs / empty);
    }
    yield atMost('window first frame', median(ratios.frame), 'times an empty page', 1.5);
    yield atMost('window first content', median(ratios.content), 'times an empty page', 2.4);
    yield atMost('window first content after npm start', median(ratios.npm), 'times an empty page', 3.5);

    const { view, window, person } = await openWindow(join(root, 'app'));
    const times = await person.read(REQUEST_TIMES);
    yield atMost('window request and back', median(numbersIn(times)), 'ms', 3);

    await person.read(WATCH_TURNS);
    // The inner loop counts `sent` up; the outer one just pauses after each pass.
    for (let sent = 0; sent < EVENTS; await delay(PASS_MS)) {
      for (let pass = 0; pass < EVENTS_A_PASS; pass++) window.push('number', sent++);
    }
    await window.settled();
    const heard = numbersIn(await person.read('numbers'));
    // The events carry 0, 1, 2 and so on, so each number must equal its place. If 7 were lost, 8
    // would stand at place 7.
    if (heard.length !== EVENTS || heard.some((number, place) => number !== place)) {
      throw new Error('events were lost or out of order');
    }
    const waits = numbersIn(await person.read('waits')).toSorted((a, b) => b - a);
    // The waits are sorted from longest to shortest, so of 20,000 the one at place 20 is taken,
    // behind the 20 longest.
    const rare = waits[Math.floor(waits.length / 1_000)] ?? 0;
    yield atMost('window wait among 5,000 events a second (99.9 %)', rare, 'ms', 16);
    await view.dispose();
  } finally {
    // Retries, since files of a browser that is just ending can still get in the way.
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** From the start of the bare browser to the first frame of an empty page. */
async function emptyPageMs(profile: string): Promise<number> {
  const { env, platform } = process;
  const start = Date.now();
  const launched = launchBrowser(
    { profile, env, platform, switches: [], headless: true },
    'data:text/html,<title>Ambrovex</title><h1>Ambrovex</h1>',
  );
  if (!launched) throw new Error('there is no browser');
  const { signal } = new AbortController();
  const options = { headless: true, env, signal, onStrayPage: () => {}, log: console.error };
  const { browser, page } = await Browser.takeOver(launched, options);
  const read = async (): Promise<number> => {
    // With awaitPromise the answer comes once the page has painted, and holds the time itself
    // instead of a handle to the promise.
    const asked = { expression: FIRST_PAINT, awaitPromise: true, returnByValue: true };
    const answer = await page.session.send('Runtime.evaluate', asked).catch(() => null);
    // The browser answers nothing for the moment in which the page takes its place.
    return answer ? Number(answer.result.value) : read();
  };
  const painted = await read();
  // Closed before returning, as the next round starts a browser on the same profile.
  await browser.close();
  // Both are milliseconds of the system's clock, so they can be subtracted although one comes from
  // the page and the other from this process.
  return painted - start;
}

async function openWindow(profile: string) {
  const view = new ChromiumWebView({ profile, headless: true });
  // Answers without any work, so that the request times show the way and not the task.
  view.answerRequests(() => null);
  view.serveAddresses(() => ({ headers: { 'Content-Type': 'text/html' }, body: '<h1>Ambrovex</h1>' }));
  const window = await view.openWindow({
    address: 'app-page://window/',
    title: 'Ambrovex',
    pageScript: 'globalThis.host = ambrovexHost;',
  });
  // Waits for the document, so that callers read from a page that is there.
  await new Promise<void>((resolve) => {
    window.on('document', () => resolve());
  });
  return { view, window, person: new Person(window) };
}

/**
 * What a page returns has no known type; anything but an array counts as no numbers.
 */
function numbersIn(value: unknown): readonly number[] {
  return Array.isArray(value) ? value.map(Number) : [];
}
