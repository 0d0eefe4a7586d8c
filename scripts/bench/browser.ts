/*
 * Serves three small pages from a local server and measures the app's task browsers on them:
 * opening, clicking, outlines, memory and pictures. browsersIn puts together the app's own classes
 * with stubs around them, while bareBrowser drives a separate browser with the fewest commands, as
 * the yardstick for opening. The measurements build on each other, since the tasks' browsers stay
 * open and keep the page that was opened last. Memory is therefore read once with one task's
 * browser and again with four, each time without the bare one.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { CrewmateCommands } from '../../src/core/browser/commands/crewmateCommands.ts';
import { browserLookup, startConnectionGuard } from '../../src/core/browser/guard/connectionGuard.ts';
import { keptPagesIn } from '../../src/core/browser/keptPages.ts';
import { TaskBrowsers } from '../../src/core/browser/taskBrowsers.ts';
import { AGENT_MARK } from '../../src/core/processes/markedPrograms.ts';
import { lineageOf, listProcesses } from '../../src/core/processes/processTable.ts';
import { pipeOf } from '../../src/main/webview/chromium/browser.ts';
import { findBrowser } from '../../src/main/webview/chromium/find.ts';
import { launchTaskBrowser } from '../../src/main/webview/taskBrowser/launch.ts';
import { TaskBrowserHost } from '../../src/main/webview/taskBrowser/taskBrowserHost.ts';
import { atMost, type Figure, medianMs, timeRatio } from '../figures.ts';

const WATCHED_MS = 3_000;

/** A table of so many rows, each with some ten nodes in the page's tree. */
const table = (rows: number) =>
  Array.from({ length: rows }, (_, row) => `<tr><td>Row ${row}<td><a href="/${row}">Open</a>`).join('');
/**
 * The large table has ten times the rows of the small one, 900 against 90. The moving page changes
 * its heading with every frame, so there is always a new picture to send.
 */
const PAGES: Readonly<Record<string, string>> = {
  '/small': `<title>Small</title><button>Nothing</button><table>${table(90)}</table>`,
  '/large': `<title>Large</title><table>${table(900)}</table>`,
  '/moving': `<title>Moving</title><h1>0</h1><script>
    const step = (time) => { document.querySelector('h1').textContent = time; requestAnimationFrame(step); };
    requestAnimationFrame(step);</script>`,
};

/** What a crewmate waits for at its task's browser, and what that costs the computer. */
export default async function* (): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const server = createServer(({ url = '' }, response) => {
    // The empty icon keeps the browser from asking the server for a favicon, which would add a
    // request to the timings.
    response.setHeader('content-type', 'text/html').end(`<link rel="icon" href="data:,">${PAGES[url] ?? ''}`);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose one, and the address is known only once the server listens.
  await once(server, 'listening');
  const address = server.address();
  const site = `http://localhost:${typeof address === 'object' ? address?.port : 0}`;
  const { browsers, commands, engine } = browsersIn(folder);
  const bare = await bareBrowser(join(folder, 'bare'));
  try {
    const crewmate = commands.forTask('t1');
    const open = (page: string) => crewmate.navigate({ url: site + page });
    await open('/small');
    // Has to be read here, while t1 is the only task with a browser.
    const one = browserMegabytes(bare.pid);
    const opened = await timeRatio(
      () => bare.read(`${site}/small`),
      () => open('/small'),
    );
    yield atMost('browser: open to its outline, against bare commands', opened, '×', 1.5);

    // Takes what stands in the brackets behind the button's name in the outline. The small page
    // must still be open in t1 for this.
    const ref = /"Nothing" \[(.*?)\]/.exec((await crewmate.inspect({})).text)?.[1] ?? '';
    const click = () => crewmate.act({ action: 'click', ref });
    yield atMost('browser: click that changes nothing', await medianMs(click), 'ms', 800);

    const read = async (page: string) => {
      // Opening stays outside the measured time; only the outline is timed.
      await open(page);
      return medianMs(() => crewmate.inspect({}));
    };
    const small = await read('/small');
    // At most ten times the time for ten times the nodes: 30 ms for the small page and 240 ms for
    // the large one give 8.
    yield atMost('browser: outline of ten times as many nodes', (await read('/large')) / small, '×', 10);

    for (const task of ['t2', 't3', 't4']) await commands.forTask(task).navigate({ url: `${site}/small` });
    // The outline of the large page was the last thing t1 did. It goes back, so that all four hold
    // the same page that the single one held.
    await open('/small');
    yield atMost('browser: memory of four, against one', browserMegabytes(bare.pid) / one, '×', 2);

    await open('/moving');
    const page = browsers.current('t1')?.selected.page;
    let pictures = 0;
    // If t1 had no page, nothing would be counted and the rate of 0 would miss its target.
    const end = page?.watch(async () => {
      pictures += 1;
    });
    await pause(WATCHED_MS);
    end?.();
    // Counted over three seconds: 66 pictures make 22 a second.
    const rate = pictures / (WATCHED_MS / 1000);
    // Here more is better, so the target and the verdict of atMost are replaced; its limit of 0
    // has no effect.
    yield {
      ...atMost('browser: pictures a second while watched', rate, '', 0),
      target: 'at least 20',
      ok: rate >= 20,
    };
    // Lets pictures that were already under way arrive before the count starts again from 0.
    await pause(100);
    pictures = 0;
    await pause(WATCHED_MS / 3);
    yield atMost('browser: pictures while nobody watches', pictures, '', 0);
  } finally {
    await browsers.closeAll();
    await Promise.all([engine.close(), bare.close()]);
    server.close();
    // `close` only stops new connections; those that a browser keeps open would otherwise hold the
    // server.
    server.closeAllConnections();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * Everything that the browsers and commands ask of the rest of the app is answered here with a
 * fixed value or does nothing, so no core is needed. Both get the same `browsers`, which lets the
 * bench look at the pages that the commands open.
 */
function browsersIn(folder: string) {
  const engine = new TaskBrowserHost({
    ...{ env: process.env, platform: process.platform },
    ...{ scratch: join(folder, 'scratch'), kept: join(folder, 'kept') },
  });
  const isListed = () => false;
  const evidence = (taskId: string) => join(folder, taskId);
  const browsers = new TaskBrowsers({
    ...{ engine, isListed, session: 'bench', evidenceFolder: evidence },
    startGuard: (owner) => startConnectionGuard({ ...owner, listed: isListed, lookup: browserLookup }),
    ownerOfPort: () => undefined,
    isStarting: () => false,
    kept: keptPagesIn(join(folder, 'quit.json')),
    note: () => {},
    onChange: () => {},
  });
  const commands = new CrewmateCommands({
    ...{ browsers, isListed, folders: { work: () => folder, evidence } },
    starts: { keep: () => {}, run: () => Promise.reject(new Error('no start')), opened: () => {} },
    ownerOfPort: () => undefined,
    onOpened: () => {},
    withdrawHelp: () => false,
  });
  return { engine, browsers, commands };
}

/** A browser that does the least: goes to an address, and reads the page's tree once that is loaded. */
async function bareBrowser(profile: string) {
  const program = findBrowser(process.env, process.platform);
  if (program === null) throw new Error('No browser is installed.');
  const { env, platform } = process;
  const child = await launchTaskBrowser({ program, profile, env, platform, headless: true });
  const pipe = pipeOf(child);
  const attached = Promise.withResolvers<string>();
  // Set before auto-attach is turned on, so that no session is missed. The first one to attach is
  // used; resolving again for later ones changes nothing.
  pipe.browser.on('Target.attachedToTarget', ({ sessionId }) => attached.resolve(sessionId));
  await pipe.browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  await pipe.browser.send('Target.createTarget', { url: 'about:blank' });
  const page = pipe.session(await attached.promise);
  // Without this the page sends no Page events, and `read` would wait forever for the end of
  // loading.
  await page.send('Page.enable');
  return {
    pid: child.pid,
    async read(url: string): Promise<void> {
      // Listens before it navigates, as a small local page can finish loading very soon. The
      // listener is removed afterwards, so that repeated reads don't pile them up.
      const loaded = Promise.withResolvers<void>();
      const stop = page.on('Page.frameStoppedLoading', () => loaded.resolve());
      await page.send('Page.navigate', { url });
      await loaded.promise;
      stop();
      await page.send('Accessibility.getFullAXTree');
    },
    async close(): Promise<void> {
      child.kill('SIGKILL');
      // Returns only after the pipe has ended, because the caller removes the profile's folder
      // next.
      await pipe.ended;
    },
  };
}

/** What the processes of all browsers hold that this program started, but for one. */
function browserMegabytes(except: number | undefined): number {
  // Keeps the marked processes that descend from this one, without this process itself and without
  // those that have `except` in their lineage.
  const started = listProcesses(AGENT_MARK).filter(({ pid }) => {
    const above = lineageOf(pid, AGENT_MARK).map((one) => one.pid);
    return pid !== process.pid && above.includes(process.pid) && !above.includes(except ?? 0);
  });
  const kilobytes = started.map(({ pid }) => {
    try {
      // Pss splits memory that several processes share among them, so the sum doesn't count it
      // more than once. The kernel gives kilobytes: a sum of 204,800 is returned as 200.
      return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0);
    } catch {
      // It ended meanwhile.
      return 0;
    }
  });
  return kilobytes.reduce((sum, one) => sum + one, 0) / 1024;
}
