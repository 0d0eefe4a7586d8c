/*
 * Opens the app's window in a real browser with made-up answers and measures what the animated
 * stage costs: the first frame, the work on each frame, the wait of a key, and the memory left
 * after many crewmates. Scripts put into the page collect the times, and the code here reads them
 * back. Movement is measured in one browser with a full crew, memory in a second one that is calm
 * and starts empty. Each group of measurements opens a window of its own and closes it when done.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { ChromiumWindow } from '../../src/main/webview/chromium/window.ts';
import { EMPTY_FIRST_RUN } from '../../src/shared/records/firstRun.ts';
import type { TaskView } from '../../src/shared/records/taskBoard.ts';
import { INTELLIGENCE_LEVELS } from '../../src/shared/records/workShape.ts';
import { CALM, PageStage, type ShownPage } from '../../test/standins/page.ts';
import { taskRow } from '../../test/standins/taskRow.ts';
import { atMost, type Figure, median } from '../figures.ts';

const WATCHED_MS = 3000;
const CREW = 60;
const STARTS = 7;
/** Nobody's eye misses a moment in which so many come and go. */
const WAVE = 100;
/**
 * The page gets this long after each change, so that arrivals and departures don't fall into one.
 */
const STILL_MS = 150;

/** Notes how long the page works on each of its frames, and how long each key waits for its picture. */
const WATCH = `{
  const frames = new Map();
  const request = requestAnimationFrame;
  globalThis.requestAnimationFrame = (draw) => request((at) => {
    const start = performance.now();
    draw(at);
    frames.set(at, (frames.get(at) ?? 0) + performance.now() - start);
  });
  globalThis.frameTimes = () => {
    const times = [...frames.values()];
    frames.clear();
    return times;
  };
  globalThis.keyTimes = [];
  addEventListener('keydown', ({ timeStamp }) => request(() =>
    setTimeout(() => keyTimes.push(performance.now() - timeStamp))), { capture: true });
}`;

/** A page that is never idle doesn't load its stage. */
const NO_STAGE = 'globalThis.requestIdleCallback = () => 0;';
/**
 * The observer asks for buffered entries, because the paint has happened by the time this runs.
 * The result is the time in ms since the page began to load.
 */
const FIRST_PAINT = `new Promise((resolve) => new PerformanceObserver((list) =>
  resolve(list.getEntries()[0].startTime)).observe({ type: 'paint', buffered: true }))`;

/** What one collection leaves behind is let go by the next. */
const HELD = `(async () => {
  for (let times = 0; times < 5; times++) {
    gc({ type: 'major', flavor: 'last-resort' });
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  return performance.memory.usedJSHeapSize;
})()`;

/**
 * A mixed crew: every third task is idle and every tenth is pinned, and the tiers take turns. Task
 * 30 is both idle and pinned, task 31 runs unpinned.
 */
const tasks: readonly TaskView[] = Array.from({ length: CREW }, (_, index) =>
  taskRow(`t${index}`, {
    activity: index % 3 ? 'running' : 'idle',
    tier: INTELLIGENCE_LEVELS[index % INTELLIGENCE_LEVELS.length],
    pinnedAt: index % 10 ? null : index,
  }),
);
/**
 * The answers to what the page asks for when it opens, with the given crew on the board.
 */
const home = (crew: readonly TaskView[]) => ({
  'amx:cards:list': () => [],
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
  'amx:tasks:board': () => ({ seq: 1, at: 0, projects: [], links: [], tasks: [...crew] }),
});

/** Measured without a graphics card, as the tests' browser has none. */
export default async function* (): AsyncGenerator<Figure> {
  const moving = new PageStage([], home(tasks));
  try {
    yield* firstFrames(await moving.open('window'));
    yield* frames(await moving.open('window'));
  } finally {
    await moving.close();
  }
  // The page's `gc` exists only with the first flag. The second makes the heap size exact, which
  // is otherwise given coarsely.
  const still = new PageStage([...CALM, '--js-flags=--expose-gc', '--enable-precise-memory-info'], home([]));
  try {
    yield* comingsAndGoings(await still.open('window'));
  } finally {
    await still.close();
  }
}

async function* frames(page: ShownPage): AsyncGenerator<Figure> {
  const { window, person, until } = page;
  // Waits until each mark has been drawn once, so that the first painting is not counted as an
  // ordinary frame.
  await until(`document.querySelectorAll('.crew-mark[data-painted]').length === ${CREW}`);
  // From here on the page adds up the work of all callbacks that share a frame. Two draws of 2 and
  // 3 ms in one frame count as 5 ms.
  await person.read(WATCH);
  // Kept as the measure for the frames behind a screen further down.
  const seen = await frameMs(page);
  yield atMost(`stage frame with ${CREW} crewmates`, seen, 'ms', 12);

  // After a turn the steerwright rests as shortly as it can, and then plays the last of its pieces.
  await person.read('void (Math.random = () => 0)');
  window.push('amx:event', { type: 'steerwright_state', busy: true });
  await delay(1000);
  window.push('amx:event', { type: 'steerwright_state', busy: false });
  await delay(3000);
  await person.read('void (Math.random = () => 0.999999)');
  await until('document.querySelector(".home-sky").width > 300');
  // The keys go to whatever has the focus, so the prompt's field takes it first.
  await person.read(
    'document.querySelector("[data-prompt-dock] textarea, [data-prompt-dock] [contenteditable]").focus()',
  );
  // The pause lets the picture of one key appear before the next is pressed.
  for (let key = 0; key < 20; key++) {
    await person.press('a');
    await delay(200);
  }
  const keys = await numbers(page, 'keyTimes');
  yield atMost('stage key typed during a supernova', median(keys), 'ms until it shows', 100);

  window.push('amx:keyboard:command', { command: 'settings.open' });
  await until('document.documentElement.dataset.windowView === "settings"');
  await delay(1000);
  // With 8 ms for a seen frame and 1 ms behind the settings, the ratio is 0.125.
  yield atMost('stage frame behind a screen', (await frameMs(page)) / seen, 'times one that is seen', 0.2);
  await window.close();
}

/** The window's first frame with its stage and without it, in turns. */
async function* firstFrames({ window, person }: ShownPage): AsyncGenerator<Figure> {
  const { session } = chromium(window);
  // Reloads the window and reads when its first paint came. The fixed wait gives the new page time
  // to load before it is asked.
  const paintedMs = async () => {
    await session.send('Page.reload');
    await delay(1500);
    return Number(await person.read(FIRST_PAINT));
  };
  const ratios: number[] = [];
  for (let start = 0; start < STARTS; start++) {
    // The browser runs this script in each new document ahead of the page's own, so it takes hold
    // with the next reload. It has to be removed again before the reload that is to have its
    // stage.
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', { source: NO_STAGE });
    const without = await paintedMs();
    await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier });
    ratios.push((await paintedMs()) / without);
  }
  yield atMost('stage first frame of the window', median(ratios), 'times one without a stage', 1.2);
  await window.close();
}

async function* comingsAndGoings({ window, person }: ShownPage): AsyncGenerator<Figure> {
  const held = async () => Number(await person.read(HELD));
  // Goes on across both calls, so no id is used twice: the first call takes `c0` to `c999`, the
  // second goes on from `c1000`.
  let count = 0;
  // Brings crewmates in waves and ends each wave before the next, until `until` have come in all.
  // The answer is what the page then holds with none of them still at work.
  const comeAndGo = async (until: number) => {
    while (count < until) {
      const ids = Array.from({ length: WAVE }, () => `c${count++}`);
      for (const taskId of ids) {
        window.push('amx:event', { type: 'task_started', taskId, title: '', machineId: 'm', crewmate: 'c' });
      }
      await delay(STILL_MS);
      for (const taskId of ids) {
        window.push('amx:event', { type: 'task_changed', taskId, status: 'done', activity: null });
      }
      await delay(STILL_MS);
    }
    return held();
  };
  // The first thousand set the baseline, so what the page builds up once and keeps is on both
  // sides. If the later waves left something behind, the ratio would rise.
  const early = await comeAndGo(1000);
  const late = await comeAndGo(10_000);
  yield atMost('stage memory after 10,000 crewmates', late / early, 'times that after 1,000', 1.2);
  await window.close();
}

async function frameMs(page: ShownPage): Promise<number> {
  // Reading also empties the notes, so what went before doesn't enter this measurement.
  await page.person.read('void frameTimes()');
  await delay(WATCHED_MS);
  return median(await numbers(page, 'frameTimes()'));
}

/**
 * Reads a list of times out of the page. An empty one is an error, as it means that nothing was
 * watched and no median could be given.
 */
async function numbers({ person }: ShownPage, expression: string): Promise<readonly number[]> {
  const times = await person.read(expression);
  if (!Array.isArray(times) || times.length === 0) throw new Error(`The page noted no ${expression}.`);
  return times.map(Number);
}

/**
 * Narrows the window to the class that has a `session`, through which the browser itself is
 * steered.
 */
function chromium(window: ShownPage['window']): ChromiumWindow {
  if (!(window instanceof ChromiumWindow)) throw new Error('Only a real window can be measured.');
  return window;
}
