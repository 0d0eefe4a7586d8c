/*
 * Opens windows against canned answers, works them by keyboard and pointer, and checks both the
 * order of panels in the DOM and the layout that was saved. The answers read and write variables
 * of this module, so a window that opens later starts from what an earlier one saved. A test
 * therefore sets `layout` and `tasks` before it opens its window, and whatever it leaves there
 * carries over into the next test. Conditions are strings because they run in the page, and
 * waiting for one settles a step before the next begins.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../../test/standins/taskRow.ts';
import type { WebWindow } from '../../../../main/webview/webview.ts';
import { DEFAULT_LAYOUT, type Layout, layoutSchema } from '../../../../shared/records/layout.ts';

let layout: Layout = DEFAULT_LAYOUT;
/**
 * Counts how often the recent feed was asked for, which stands for Activity pages that began. An
 * iframe that leaves the document and comes back loads again, so a count that stays the same shows
 * that a move kept the page.
 */
let reads = 0;
/** The panel of tasks stands on its rail only while there are some. */
let tasks = [taskRow('t')];
/**
 * The windows that hear of each saved layout. Only the test with two windows fills it; elsewhere a
 * window shows its own changes without this push.
 */
const windows = new Set<WebWindow>();
const answers: HomeAnswers = {
  'amx:feed:recent': () => {
    reads += 1;
    return [{ kind: 'ok', text: 'Merged it', at: 1 }];
  },
  'amx:tasks:board': () => ({ seq: 1, at: 0, projects: [], tasks, links: [] }),
  'amx:settings:layout:get': () => layout,
  'amx:settings:layout:set': (next) => {
    // Parsing makes a save that breaks the schema fail here, before it is kept or pushed to a
    // window.
    layout = layoutSchema.parse(next);
    const look = { appearance: { theme: 'dark' }, panels: { enabled: true, offReason: null } } as const;
    for (const window of windows) window.push('amx:shell:preferences', { ...look, layout });
    return layout;
  },
  'amx:cards:list': () => [],
};
const stage = new PageStage(CALM, answers);
after(() => stage.close());

const panel = (id: string) => `document.querySelector('[data-side-panel="${id}"]')`;
/**
 * Lists panels in document order as "rail id slot", so one string comparison covers the rail, the
 * slot and the order within it. Only direct children of a rail count.
 */
const order = `[...document.querySelectorAll('[data-rail] > [data-side-panel]')]
  .map(({ dataset, parentElement }) => parentElement.dataset.rail + ' ' + dataset.sidePanel + ' ' + dataset.sidePanelPlacementY)
  .join(', ')`;
/** Settles once Activity's page has begun in so many windows. */
const readBy = async (pages: number) => {
  // Compares with "less than", so it also returns at once when more pages have begun than were
  // asked for. It has no limit of its own.
  while (reads < pages) await new Promise((resolve) => setTimeout(resolve, 50));
};
const DEFAULT_ORDER = 'left activity bottom, right now bottom';

test('panels are moved, folded and kept, and go on as they are meanwhile', async () => {
  const { window, person, until } = await stage.open('window');
  await until(`${order} === '${DEFAULT_ORDER}'`);
  await until(
    `getComputedStyle(document.documentElement).getPropertyValue('--rail-docked-left') === '300px'`,
  );
  // The page has to have begun before the moves, or the later count of 1 could come from a page
  // that loaded after them.
  await readBy(1);

  const chevron = `${panel('activity')}.querySelector('button')`;
  await person.read(`${chevron}.focus()`);
  await person.press('Alt+ArrowRight');
  await until(`${order} === 'right now bottom, right activity bottom'`);
  // The first step up only passes `now` within the bottom slot. The second has no panel left to
  // pass there and goes on to the top slot.
  await person.press('Alt+ArrowUp');
  await until(`${order} === 'right activity bottom, right now bottom'`);
  await person.press('Alt+ArrowUp');
  const moved = 'right activity top, right now bottom';
  await until(`${order} === '${moved}'`);
  assert.equal(await person.read(`document.activeElement === ${chevron}`), true, 'the keyboard stays');
  // Only the panel that was moved gets a saved place, although `now` changed its position in the
  // list too.
  assert.deepEqual(layout.placements, { activity: { x: 'right', y: 'top' } });
  assert.equal(reads, 1, 'its page is the same one');

  // The focus is still on the header's button, so Enter folds the panel. Folding removes the
  // iframe, which is why the count of reads is checked before this.
  await person.press('Enter');
  await until(`${panel('activity')}.matches('[data-side-panel-collapsed]:not(:has(iframe))')`);
  // This window gets no push: it can know the order and the fold only from the layout that was
  // saved.
  const again = await stage.open('window');
  await again.until(`${order} === '${moved}' && ${panel('activity')}.matches('[data-side-panel-collapsed]')`);
  await again.window.close();

  // Another window hid one.
  window.push('amx:shell:preferences', {
    appearance: { theme: 'dark' },
    layout: { ...layout, hiddenPanels: { activity: true } },
    panels: { enabled: true, offReason: null },
  });
  // The hidden panel leaves the list altogether, unlike a folded one. The push alone brings this
  // about, as `layout` here still has the panel shown.
  await until(`${order} === 'right now bottom'`);
  await window.close();
});

test('in a narrow window the message stands on folded headers, and below an open panel', async () => {
  // Folds the left panel and leaves the right one open, so one narrow window shows both cases: the
  // message above a folded header, and an open panel that ends above the message.
  layout = { ...DEFAULT_LAYOUT, collapsedPanels: { activity: true } };
  const { window, person, until } = await stage.open('window');
  await person.resize({ width: 960, height: 640 });
  const box = (element: string) => `${element}.getBoundingClientRect()`;
  const message = 'document.querySelector("[data-message-field=main-message]")';
  await until(`${panel('activity')} && ${box(panel('activity'))}.top > ${box(message)}.bottom`);
  await until(`${box(panel('now'))}.bottom < ${box(message)}.top`);
  await window.close();
});

test('a panel that is dragged by its header stands where it is let go', async () => {
  layout = DEFAULT_LAYOUT;
  const { window, person, until } = await stage.open('window');
  await until(`${order} === '${DEFAULT_ORDER}'`);
  // The first move is far enough to lift the panel, and the second brings it over the left rail.
  // It returns the release instead of calling it, so that the caller can press Escape while the
  // panel is still held.
  const drag = async () => {
    const letGo = await person.hold('[data-side-panel="now"] h2');
    await person.dragTo({ x: 640, y: 300 });
    await person.dragTo({ x: 150, y: 60 });
    await until(
      `document.querySelector('[data-panel-drag-ghost]') && document.querySelector('.side-panel-target')`,
    );
    return letGo;
  };
  const letGo = await drag();
  await person.press('Escape');
  await until(`!document.querySelector('[data-panel-drag-ghost]')`);
  // Escape has already dropped the target, so letting go afterwards must leave the order as it
  // was.
  await letGo();
  assert.equal(await person.read(order), DEFAULT_ORDER);
  await (await drag())();
  await until(`${order} === 'left now bottom, left activity bottom'`);

  // Above the panels at a rail's foot lies the rail's own top.
  const drop = async (id: string, place: { readonly x: number; readonly y: number }) => {
    const release = await person.hold(`[data-side-panel="${id}"] h2`);
    await person.dragTo({ x: 640, y: 300 });
    await person.dragTo(place);
    await release();
  };
  await drop('now', { x: 1130, y: 700 });
  await until(`${order} === '${DEFAULT_ORDER}'`);
  await drop('activity', { x: 1130, y: 90 });
  await until(`${order} === 'right activity top, right now bottom'`);
  await window.close();
});

test('what a rail has no room for is one press away, and stays once it was picked', async () => {
  layout = DEFAULT_LAYOUT;
  // Without tasks, `now` stays off the right rail and takes no room from the six panels under
  // test.
  tasks = [];
  const { window, person, until } = await stage.open(
    'panel-gallery',
    '?own=clock,mail,queue,builds,notes,rain',
  );
  const seen = `[...document.querySelectorAll('[data-rail="right"] > [data-side-panel]:not([hidden])')]
    .map(({ dataset }) => dataset.sidePanel).join()`;
  // Five of the six fit. `rain` is the last in the top slot, so it is furthest from the edge and
  // goes to the More row.
  await until(`${seen} === 'clock,mail,queue,builds,notes'`);
  // Its page begins once it is asked for something, out of sight.
  await until(`${panel('rain')}.matches('[hidden]:not(:has(iframe))')`);
  // A command for a folded-away panel starts its page, but must not bring it onto the rail: it
  // stays hidden, now with an iframe.
  window.push('amx:keyboard:command', { command: 'panel:rain:go' });
  await until(`${panel('rain')}.matches('[hidden]:has(iframe)')`);
  await person.read(`document.querySelector('[data-rail-part="more-right"] > button').focus()`);
  await person.press('Enter');
  await until(
    `document.activeElement.matches('[role=menuitem]') && document.activeElement.textContent === 'rain'`,
  );
  await person.press('Enter');
  // The pick goes to the edge and comes first when room is shared out, so `notes` is now the last
  // in line and folds in its place.
  await until(`${seen} === 'rain,clock,mail,queue,builds'`);
  assert.equal(layout.morePick, 'rain');
  await window.close();
});

test('a panel with nothing to list opens for whoever asks it for something', async () => {
  // True once the card that a panel put up holds a page.
  const boardShows = `document.querySelector('[data-response-card=panel] iframe')`;
  // What is closed for good has no place in the list: the panel stands folded, and opens for whoever asks.
  tasks = [taskRow('asked', { kind: 'question', status: 'done', activity: null, closedReason: 'answered' })];
  // `clock` is folded and also decides for itself whether it is shown. Its page has to run out of
  // sight all the same, or it could never say that it wants to be seen.
  layout = { ...DEFAULT_LAYOUT, collapsedPanels: { clock: true } };
  const folded = await stage.open('panel-gallery', '?own=clock&deciding=clock');
  await folded.until(`${panel('now')}?.matches('[data-side-panel-collapsed]:not(:has(iframe))')`);
  await folded.until(`${panel('clock')}.hidden && ${panel('clock')}.querySelector('iframe')`);
  await folded.person.click('[data-panel-button="board"]');
  await folded.until(boardShows);
  await folded.person.read(`${panel('now')}.querySelector('[aria-expanded]').click()`);
  await folded.until(`${panel('now')}.matches('[data-side-panel-collapsed]')`);
  await folded.window.close();
});

test('two windows arrange panels in turn, and no move is lost', async () => {
  layout = DEFAULT_LAYOUT;
  tasks = [];
  // Earlier tests have counted too, so the count starts again for the two pages of this one.
  reads = 0;
  const pages = await Promise.all([1, 2].map(() => stage.open('panel-gallery', '?own=clock,mail')));
  for (const { window, person } of pages) {
    // From here each save reaches both windows, including the one that made it.
    windows.add(window);
    await person.resize({ width: 1280, height: 800 });
  }
  const [one, other] = pages;
  assert.ok(one && other);
  const both = (wanted: string) => Promise.all(pages.map(({ until }) => until(`${order} === '${wanted}'`)));
  await both('left activity bottom, right clock top, right mail top');
  // One Activity page for each window.
  await readBy(2);
  const press = async ({ person }: ShownPage, id: string, keys: string) => {
    await person.read(`${panel(id)}.querySelector('[aria-expanded]').focus()`);
    await person.press(keys);
  };
  await press(one, 'clock', 'Alt+ArrowLeft');
  await both('left clock top, left activity bottom, right mail top');
  // This move comes from the window that did not make the last one. Had it started from an older
  // layout, saving it would put `clock` back on the right.
  await press(other, 'activity', 'Alt+ArrowRight');
  await both('left clock top, right mail top, right activity bottom');
  await press(one, 'mail', 'Alt+ArrowLeft');
  await both('left clock top, left mail top, right activity bottom');
  assert.equal(reads, 2, 'no page is a new one');
  for (const { window } of pages) await window.close();
  // The set outlives the test, and a later save would otherwise be pushed to windows that are
  // closed.
  windows.clear();
});

test('a short panel shows every row beside a long one, which scrolls in the rest', async () => {
  // `tasks` is still empty from the test before, so `now` takes no room on the right rail here
  // either.
  layout = { ...DEFAULT_LAYOUT, collapsedPanels: { mail: true } };
  const { window, person, until } = await stage.open('panel-gallery', '?own=long,short,mail');
  await person.resize({ width: 1280, height: 800 });
  await until(`${panel('long')}?.querySelector('iframe') && ${panel('short')}?.querySelector('iframe')`);
  for (const [id, height] of [
    ['long', 2000],
    ['short', 150],
  ] as const) {
    await person.read(`(() => {
      const content = document.createElement('div');
      content.style.height = '${height}px';
      ${panel(id)}.querySelector('.side-panel-body').append(content);
    })()`);
  }
  const room = (id: string) => `${panel(id)}.querySelector('.side-panel-body')`;
  // Equal heights mean that nothing of the short panel is cut off, while the long one has to have
  // more content than it can show.
  await until(`${room('short')}.scrollHeight === ${room('short')}.clientHeight`);
  await until(`${room('long')}.scrollHeight > ${room('long')}.clientHeight`);
  assert.equal(await person.read(`${panel('mail')}.getBoundingClientRect().height`), 40);
  // The window is 800 high, so a foot at 784 leaves 16 below the last thing on the rail.
  const foot = 'document.querySelector("[data-rail=right]").lastElementChild.getBoundingClientRect().bottom';
  assert.equal(await person.read(foot), 784, 'and nothing stands out of the window');
  await window.close();
});
