import { setTimeout as delay } from 'node:timers/promises';
import { EMPTY_FIRST_RUN } from '../../src/shared/records/firstRun.ts';
import { PageStage, type ShownPage } from '../../test/standins/page.ts';
import { atMost, type Figure, median } from '../figures.ts';

const WATCHED_MS = 3000;
const SKY_PX = 1200;

/** Notes how long the page works on each of its frames. */
const WATCH_FRAMES = `{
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
}`;

/** Measured without a graphics card, as the tests' browser has none. */
export default async function* (): AsyncGenerator<Figure> {
  const stage = new PageStage([], {
    'amx:cards:list': () => [],
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
  });
  try {
    const page = await stage.open('window');
    await page.until('document.querySelector(".home-steerwright-figure[data-alive=true]")');
    await page.person.read(WATCH_FRAMES);
    page.window.push('amx:event', { type: 'steerwright_state', busy: true });
    const seen = await frameMs(page);
    yield atMost('stage frame with the steerwright at work', seen, 'ms', 4);

    page.window.push('amx:keyboard:command', { command: 'settings.open' });
    await page.until('document.documentElement.dataset.windowView === "settings"');
    await delay(1000);
    yield atMost('stage frame behind a screen', (await frameMs(page)) / seen, 'times one that is seen', 0.2);
    await page.window.close();

    const sky = await stage.open('stage-gallery', `?pieces=sky%20supernova&size=${SKY_PX}`);
    await sky.person.read(WATCH_FRAMES);
    yield atMost('stage frame in a supernova', await frameMs(sky), 'ms', 12);
  } finally {
    await stage.close();
  }
}

async function frameMs({ person }: ShownPage): Promise<number> {
  await person.read('void frameTimes()');
  await delay(WATCHED_MS);
  const times = await person.read('frameTimes()');
  if (!Array.isArray(times) || times.length === 0) throw new Error('the page drew no frames');
  return median(times.map(Number));
}
