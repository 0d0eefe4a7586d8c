/*
 * Drives the home figure in a real page and judges it by its canvas, compared as data URLs, and by
 * its label. Two stages are shared by the tests: one with ordinary motion and one opened with
 * `CALM`. State reaches the page as pushed window messages, and the tests then wait for a visible
 * effect rather than for a fixed time. Expressions given as strings run inside the page, so they
 * see its globals and not the variables here.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';

/**
 * The answer below reads this variable at each request, so a test can change the look while a page
 * is open.
 */
let look: Appearance = { theme: 'dark' };
const answers: HomeAnswers = {
  'amx:settings:appearance:get': () => look,
  'amx:cards:list': () => [],
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
};
const moving = new PageStage([], answers);
const still = new PageStage(CALM, answers);
after(() => Promise.all([moving.close(), still.close()]));

const FIGURE = 'document.querySelector(".home-figure")';
/** The figure's picture after so many frames of the page. */
const pictureAfter = (frames: number) => `new Promise((resolve) => {
  let left = ${frames};
  const wait = () => (left-- > 0 ? requestAnimationFrame(wait) : resolve(${FIGURE}.toDataURL()));
  wait();
})`;

/** One pixel of the canvas for each of the screen's, and on the same place. */
const IS_SHARP = `(() => {
  const { left, top, width } = ${FIGURE}.getBoundingClientRect();
  const isWhole = (pixels) => Math.abs(pixels - Math.round(pixels)) < 0.05;
  return Math.abs(width - ${FIGURE}.width) < 0.05 && isWhole(left) && isWhole(top);
})()`;
/** True once the picture has been the same for a while. */
const RESTS = `(() => {
  const picture = ${FIGURE}.toDataURL();
  globalThis.same = picture === globalThis.last ? globalThis.same + 1 : 0;
  globalThis.last = picture;
  return globalThis.same > 20;
})()`;

async function openAlive(stage: PageStage): Promise<ShownPage> {
  const page = await stage.open('window');
  // Pictures taken before the figure is marked alive could miss it, so each test starts from here.
  await page.until('document.querySelector(".home-steerwright-figure[data-alive=true]")');
  return page;
}

const busy = ({ window }: ShownPage, isBusy: boolean) =>
  window.push('amx:event', { type: 'steerwright_state', busy: isBusy });

test('the steerwright lives in the window, and is called by what it does', async () => {
  const page = await openAlive(moving);
  const { person, until, window } = page;
  // The second reading starts after the first has ended, so ten more frames lie between the two
  // pictures.
  assert.notEqual(await person.read(pictureAfter(2)), await person.read(pictureAfter(10)));
  assert.equal(await person.read(`${FIGURE}.ariaLabel`), 'Steerwright - Idle');
  busy(page, true);
  await until(`${FIGURE}.ariaLabel === 'Steerwright - Working'`);

  // Behind Settings it rests once it has faded, and goes on when it shows again.
  window.push('amx:keyboard:command', { command: 'settings.open' });
  await until('document.documentElement.dataset.windowView === "settings"');
  // The count restarts at 0 whenever the picture differs from the one before, so the wait ends
  // only after 21 equal comparisons in a row.
  await until(RESTS);
  await person.press('Escape');
  await until('document.documentElement.dataset.windowView === "home"');
  // `JSON.stringify` makes the picture a quoted literal that can stand inside the page's
  // expression.
  const shown = JSON.stringify(await person.read(`${FIGURE}.toDataURL()`));
  await until(`${FIGURE}.toDataURL() !== ${shown}`);
  await window.close();
});

test('a frame that fails does not end the steerwright', async () => {
  const { person, until, window } = await openAlive(moving);
  // The braces keep `stroke` local to this script, while `refill` is hung on the global object so
  // that a later script can put the real method back.
  await person.read(`{
    const { stroke } = CanvasRenderingContext2D.prototype;
    CanvasRenderingContext2D.prototype.stroke = () => {
      globalThis.failed = true;
      throw new Error('The ink has run out.');
    };
    globalThis.refill = () => void (CanvasRenderingContext2D.prototype.stroke = stroke);
  }`);
  // Without this wait the method could be restored before any frame had failed, and the test would
  // prove nothing.
  await until('globalThis.failed');
  await person.read('refill()');
  assert.notEqual(await person.read(pictureAfter(3)), await person.read(pictureAfter(10)));
  await window.close();
});

test('for people who ask for less motion it stands still, and is drawn sharp at every size', async () => {
  const page = await openAlive(still);
  const { person, until, window } = page;
  const resting = await person.read(pictureAfter(2));
  assert.equal(await person.read(pictureAfter(30)), resting);
  busy(page, true);
  // Less motion still has to show a change of state: the picture changes once, then holds for 30
  // more frames.
  await until(`${FIGURE}.toDataURL() !== ${JSON.stringify(resting)}`);
  const working = await person.read(pictureAfter(2));
  assert.equal(await person.read(pictureAfter(30)), working);

  const preferences = { layout: { collapsedPanels: {}, hiddenPanels: {}, placements: {} } };
  const wear = (next: Appearance) => {
    // The look is set before the push, so the pushed preferences and a later request agree.
    look = next;
    window.push('amx:shell:preferences', {
      ...preferences,
      appearance: look,
      panels: { enabled: true, offReason: null },
    });
  };
  wear({ theme: 'dark', size: 150 });
  // Size 150 must arrive as a zoom of 1.5, with the canvas still matching the pixels of the
  // screen.
  await until(`document.documentElement.style.zoom === '1.5' && ${IS_SHARP}`);
  assert.notEqual(await person.read(pictureAfter(2)), working);
  wear({ theme: 'dark', size: 100 });
  await until(`document.documentElement.style.zoom === '1' && ${IS_SHARP}`);
  assert.equal(await person.read(pictureAfter(2)), working, 'the same size gives the very same picture');
  wear({ theme: 'light', size: 100 });
  await until(`${FIGURE}.toDataURL() !== ${JSON.stringify(working)}`);
});
