/*
 * Drives the window's page on a test stage and checks how it handles keys, focus, languages and
 * layout. The table of answers replies to what the page asks, `window.push` sends it what the
 * program would tell it, and `until` waits for an expression that is evaluated in the page. Many
 * tests share one open page, so what a test changes there it has to undo, or the next one starts
 * from a wrong state. Tests that need a fresh start open a page of their own and close it at the
 * end. `look`, `offered` and `start` link the answers to the tests.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import { presetKeymap } from '../../../shared/records/keymap.ts';
import { DEFAULT_LAYOUT, type Layout } from '../../../shared/records/layout.ts';

/** Without panels on its rails. */
const BARE: Layout = { ...DEFAULT_LAYOUT, hiddenPanels: { activity: true } };
/**
 * The saved look. The answer that saves replaces it, so a test can read here what the page stored.
 */
let look: Appearance = { theme: 'light' };
/**
 * The keys that the page handed back because nobody was typing. Tests empty it with `length = 0`,
 * because the answers below hold on to this same array.
 */
const offered: string[] = [];
/** What a start of the home waits for. */
let start = Promise.resolve();
/**
 * `start` is read anew at each request for the first run, so a test can hold back a page's start
 * by replacing the promise before it opens that page.
 */
const answers: HomeAnswers = {
  'amx:settings:appearance:get': () => look,
  'amx:settings:appearance:set': (appearance) => {
    look = appearance;
    return appearance;
  },
  'amx:settings:keys:get': () => ({ saved: presetKeymap('vim'), unreadable: false }),
  'amx:keyboard:offer': ({ key }) => {
    offered.push(key);
    return { ok: true };
  },
  'amx:cards:list': () => [],
  'amx:settings:layout:get': () => BARE,
  'amx:app:first-run': () => start.then(() => EMPTY_FIRST_RUN),
};
const stage = new PageStage(CALM, answers);
/** Every test leaves it as it found it. */
const opened = stage.open('window');
after(() => stage.close());

/**
 * These are expressions for the page, kept as text, so that they can be put together into longer
 * conditions.
 */
const SEARCH = 'document.querySelector("[data-command-search]")';
/**
 * Gives undefined while no row is selected, so a comparison with it doesn't throw.
 */
const SELECTED = 'document.querySelector("[role=option][aria-selected=true]")?.textContent';
const FIELD = 'document.querySelector("[data-message-field=main-message]")';
/**
 * Tells the page which command a key led to, without pressing a key. `person.press` does the
 * opposite: it presses the key and leaves open what the key means.
 */
const press = ({ window }: ShownPage, command: string) => window.push('amx:keyboard:command', { command });

test('the window opens in the saved look and says that its keys are followed', async () => {
  const { until } = await opened;
  await until('document.documentElement.dataset.theme === "light"');
  await until('document.documentElement.dataset.windowKeys === "commands"');
});

test('words that are typed at the start, or right after the key that leads there, stand in the message', async () => {
  // Holds back the answer about the first run, so that the letters below are typed while the page
  // is still starting.
  const slow = Promise.withResolvers<void>();
  start = slow.promise;
  const fresh = await stage.open('window');
  const { window, person, until } = fresh;
  const type = async (words: string) => {
    for (const letter of words) await person.press(letter);
  };
  offered.length = 0;
  await type('what x');
  // The start goes on only now. The letters came before it, so they must have been kept and then
  // put into the field in their order.
  slow.resolve();
  await until(`document.activeElement === ${FIELD} && ${FIELD}.value === 'what x'`);
  // Letters typed during the start are words and not keys: not one of them may be offered as a
  // command.
  assert.deepEqual(offered, []);

  // Takes the focus out of the field, so that the next letter counts as a key again.
  await person.press('Escape');
  await until('document.activeElement === document.body');
  // The program takes a moment to say what the key does.
  await type('i, ?');
  // Only the "i" is offered. What follows it waits for the answer to that key.
  assert.deepEqual(offered, ['i']);
  // The answer leads to the message, and the waiting ", ?" goes after "what x", which makes "what
  // x, ?". The "i" itself was a command and is not typed.
  press(fresh, 'focus.main-message');
  await until(`document.activeElement === ${FIELD} && ${FIELD}.value === 'what x, ?'`);

  // The settings are opened by a command and left with Escape, then opened and left by clicks.
  // Both ways must bring the focus back to the message.
  press(fresh, 'settings.open');
  await until('document.activeElement.role === "tab"');
  await person.press('Escape');
  await until(`document.activeElement === ${FIELD}`);
  await person.click('[data-topbar] [data-key-command="settings.open"]');
  await until('document.activeElement.role === "tab"');
  await person.click('.window-top-bar-end > button:last-child');
  await until(`document.activeElement === ${FIELD}`);
  await window.close();
});

test('all that stands on the home screen lies in a landmark', async () => {
  const { person } = await opened;
  // Lists the selectors whose element has no `main` around it. An element that is missing makes
  // the expression throw, so the test can't pass without it.
  const outside = `['[data-prompt-dock]', 'h1'].filter((each) => !document.querySelector(each).closest('main'))`;
  assert.deepEqual(await person.read(outside), []);
});

test('command search steps through its rows, runs one, and gives the focus back', async () => {
  const page = await opened;
  const { person, until } = page;
  // Focuses the button first, because the test checks further down that the focus comes back to
  // it.
  await person.read('document.querySelector("[data-key-command=\\"commands.search\\"]").focus()');
  press(page, 'commands.search');
  await until(`${SEARCH} && document.activeElement.role === "combobox"`);
  const first = await person.read(SELECTED);
  press(page, 'move.down');
  await until(`${SELECTED} !== ${JSON.stringify(first)}`);
  press(page, 'move.up');
  await until(`${SELECTED} === ${JSON.stringify(first)}`);
  // Selects the old word first, so that the new one replaces it, and waits until one row is left
  // for Enter to act on.
  const find = async (word: string) => {
    await person.read('document.activeElement.select()');
    for (const letter of word) await person.press(letter);
    await until('document.querySelectorAll("[role=option]").length === 1');
  };
  await find('reject');
  await person.press('Enter');
  // Enter on the row for "reject" must leave the search open.
  assert.equal(await person.read(`Boolean(${SEARCH})`), true, 'a refused row does not run');
  await find('bigger');
  await person.press('Enter');
  await until(`!${SEARCH}`);
  // A size of 110 percent is a zoom of 1.1. The next line checks that the same size was also
  // saved, through the answer that sets `look`.
  await until('document.documentElement.style.zoom === "1.1"');
  assert.equal(look.size, 110);
  assert.equal(await person.read('document.activeElement.dataset.keyCommand'), 'commands.search');

  // Sends the event straight to the backdrop, which is a press beside the search and not in it.
  const pressBeside = () =>
    person.read(`document.querySelector('.command-search-backdrop').dispatchEvent(
      new PointerEvent('pointerdown', { bubbles: true }))`);
  // The command, the Escape key and a press beside it must each close the search, so it is opened
  // anew for each.
  const ways = [() => press(page, 'move.cancel'), () => person.press('Escape'), pressBeside];
  for (const close of ways) {
    press(page, 'commands.search');
    await until(SEARCH);
    await close();
    await until(`!${SEARCH}`);
  }
  // Puts the size back for the tests that share this page.
  press(page, 'size.reset');
  await until('document.documentElement.style.zoom === "1"');
});

test('a key for when nobody types is offered back, and types its letter in a field', async () => {
  const page = await opened;
  const { person, until } = page;
  // Without a focused field, a letter is looked at as a key.
  await person.read('document.activeElement.blur()');
  offered.length = 0;
  // "q" is not offered and "j" is, as the expected list at the end shows.
  await person.press('q');
  await person.press('j');
  press(page, 'commands.search');
  await until(SEARCH);
  await person.press('j');
  await until('document.activeElement.value === "j"');
  await person.press('Escape');
  await until(`!${SEARCH}`);
  // One "j" only: the second was typed into the search field and stayed a letter.
  assert.deepEqual(offered, ['j']);
});

test('a click reminds of its key until the key has been pressed', async () => {
  const reminder = 'document.querySelector("[data-key-reminder]")';
  const { person } = await opened;
  // Done before the fresh page opens, so that keys pressed in earlier tests don't keep the
  // reminder away.
  await person.read('localStorage.removeItem("ambrovex.keyReminders")');
  const fresh = await stage.open('window');
  await fresh.person.click('[data-key-command]');
  await fresh.until(`${reminder}?.textContent.includes("press it once and this stops")`);
  // The command arrives as it would after its key was pressed, and that ends the reminder.
  press(fresh, 'commands.search');
  await fresh.until(`!${reminder}`);
  await fresh.window.close();
});

test('a held Enter presses a control once, and repeats everywhere else', async () => {
  const { person } = await opened;
  // `dispatchEvent` gives false when a handler has prevented a cancelable event, so false means
  // that the key was held back.
  const goesThrough = (selector: string, key: string, repeat: boolean) =>
    person.read(`document.querySelector('${selector}').dispatchEvent(
      new KeyboardEvent('keydown', { key: '${key}', repeat: ${repeat}, bubbles: true, cancelable: true }))`);
  // The event starts at the glyph inside the control, so the guard has to look upwards from the
  // target.
  assert.equal(await goesThrough('[data-key-command] svg', 'Enter', true), false);
  // The remaining cases each change one thing, the repeat, the key or the place, and each must go
  // through.
  assert.equal(await goesThrough('[data-key-command]', 'Enter', false), true);
  assert.equal(await goesThrough('[data-key-command]', 'ArrowDown', true), true);
  assert.equal(await goesThrough('h1', 'Enter', true), true);
});

test('the focus moves between the parts of the window, and lands when its control goes', async () => {
  const page = await opened;
  const { person, until } = page;
  // Parts as the window will have them: a card above the main message, and a panel on its right.
  await person.read(`for (const [region, left, top] of [['card', 500, 200], ['panel:now', 1100, 200]]) {
    const part = document.createElement('div');
    part.dataset.windowRegion = region;
    part.style = 'position: absolute; left: ' + left + 'px; top: ' + top + 'px';
    part.innerHTML = '<button disabled>No</button><button>' + region + '</button>';
    document.querySelector('.window').append(part);
  }`);
  // Waits for the region around the focused element, so it doesn't matter which control in that
  // region has the focus.
  const at = (region: string) =>
    until(`document.activeElement.closest("[data-window-region]")?.dataset.windowRegion === "${region}"`);
  // Each row starts where the one before it ended. "Next" goes from the main message to the card,
  // then to the panel, and round to the main message again; "previous" goes the other way. The
  // four directions go by where the parts lie: the panel at 1100px is to the right of the card at
  // 500px.
  const moves: readonly (readonly [string, string])[] = [
    ['regions.next', 'main-message'],
    ['regions.next', 'card'],
    ['regions.next', 'panel:now'],
    ['regions.left', 'card'],
    ['regions.right', 'panel:now'],
    ['regions.next', 'main-message'],
    ['regions.previous', 'panel:now'],
    ['regions.previous', 'card'],
    ['regions.down', 'main-message'],
    ['regions.up', 'card'],
    ['regions.right', 'panel:now'],
  ];
  // Nothing has the focus at first, and the first "next" must then land in the main message.
  await person.read('document.activeElement.blur()');
  for (const [command, region] of moves) {
    press(page, command);
    await at(region);
  }
  // The moves ended in the panel, so that is what goes first: its focus lands in the card, and the
  // card's in the main message. This also clears the added parts off the shared page.
  for (const [gone, next] of [
    ['panel:now', 'card'],
    ['card', 'main-message'],
  ]) {
    await person.read(`document.querySelector('[data-window-region="${gone}"]').remove()`);
    await at(next ?? '');
  }
});

test('a notice under the main message lifts its foot', async () => {
  const { person, until } = await opened;
  const notices = 'getComputedStyle(document.documentElement).getPropertyValue("--prompt-notices")';
  await person.read(`document.querySelector('[data-prompt-notices]').innerHTML =
    '<div style="height: 90px"></div>'`);
  // The page measures the notices and writes their height into the style property.
  await until(`${notices} === "90px"`);
  const foot = 'innerHeight - document.querySelector("[data-prompt-dock]").getBoundingClientRect().bottom';
  // The 90px of the notice and 8px more make the 98px below the dock.
  await until(`${foot} === 98`);
  await person.read(`document.querySelector('[data-prompt-notices]').replaceChildren()`);
  await until(`${notices} === "0px"`);
});

test('another language draws every word anew and keeps what the window holds', async () => {
  const { window, person, until } = await opened;
  const title = 'document.querySelector("h1").textContent';
  const before = await person.read(title);
  // Makes the window the view of another computer. The pill that this brings is the state that
  // must outlast the change of language.
  window.push('amx:devices:this-mac', {
    role: 'view',
    name: 'Studio',
    address: '',
    joinedAt: 0,
    contact: 'closed',
    readOnly: null,
    heardAt: null,
  });
  await until('document.querySelector("[data-view-pill]")?.textContent.includes("Studio")');
  // Lays the language over the saved look without changing `look` itself.
  const speak = (language: string) =>
    window.push('amx:shell:preferences', {
      layout: BARE,
      appearance: { ...look, language },
      panels: { enabled: true, offReason: null },
    });
  speak('ar-XB');
  await until(`document.documentElement.dir === "rtl" && ${title} !== ${JSON.stringify(before)}`);
  // The device is not pushed again, so the pill is there only if the redraw kept what the window
  // held.
  assert.equal(await person.read('Boolean(document.querySelector("[data-view-pill]"))'), true);
  speak('en');
  await until(`document.documentElement.dir === "ltr" && ${title} === ${JSON.stringify(before)}`);
  // Makes the window a home again for the test that follows.
  window.push('amx:devices:this-mac', { role: 'home', left: null });
  await until('!document.querySelector("[data-view-pill]")');
});

test("the steerwright stands in the middle of the room that the window's parts leave", async () => {
  const { person, until } = await opened;
  // Rounded to whole pixels, while `half` is not, so the two can only be equal where the window's
  // width is even.
  const middle = `(() => {
    const { left, width } = document.querySelector("[data-home-steerwright]").getBoundingClientRect();
    return Math.round(left + width / 2);
  })()`;
  const half = await person.read('innerWidth / 2');
  assert.equal(await person.read(middle), half);
  await person.read(`document.querySelector('[data-rail="left"]').style.width = '300px'`);
  // A rail of 300px on the left takes that much off the room, so the middle of what remains moves
  // right by half of it, 150px.
  await until(`${middle} === ${Number(half) + 150}`);
  await person.read(`document.querySelector('[data-rail="left"]').style.width = ''`);
  await until(`${middle} === ${half}`);
});
