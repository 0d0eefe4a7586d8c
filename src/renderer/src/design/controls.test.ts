/*
 * Works the design kit's gallery by keys, clicks and scripts evaluated in the page, and checks
 * focus, layers, messages and styles. Most tests share one opened gallery, so a layer left open in
 * one would stand in the way of the next. Expressions are kept as strings because they run in the
 * page, not here; `until` waits where the page needs time to get there.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../test/standins/page.ts';

const stage = new PageStage([]);
/** Every test leaves it as it found it. */
const gallery = stage.open('gallery');
/**
 * Has its own page, since the shared gallery has to keep its motion for the other tests.
 */
const calmStage = new PageStage(CALM);
after(() => Promise.all([stage.close(), calmStage.close()]));

/**
 * A control without text, such as one with just an icon, is told by its label.
 */
const FOCUSED = 'document.activeElement.textContent || document.activeElement.getAttribute("aria-label")';
const focused = ({ person }: ShownPage) => person.read(FOCUSED);

test('a menu at a point takes the focus, moves it round its items, and gives it back', async () => {
  const page = await gallery;
  const { person, until } = page;
  // Brings the button to the lower edge of the window, where a menu opened from it has little room
  // below.
  await person.read('document.querySelector("#open-menu").scrollIntoView({ block: "end" })');
  await person.click('#open-menu');
  await until('document.activeElement.role === "menuitem"');
  const labels = [await focused(page)];
  // Three steps down go to the second item, the third and round to the first; one step up from
  // there goes round to the last.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp']) {
    await person.press(key);
    labels.push(await focused(page));
  }
  assert.deepEqual(labels, [
    'Open the record',
    'Move to another computer',
    'Drop the task',
    'Open the record',
    'Drop the task',
  ]);
  // Despite the button's place, the menu has to end at least 8 pixels inside the window, below and
  // to the right.
  const box = 'document.querySelector(".kit-menu-at-point").getBoundingClientRect()';
  assert.equal(await person.read(`${box}.bottom <= innerHeight - 8 && ${box}.right <= innerWidth - 8`), true);
  await person.press('Escape');
  await until('!document.querySelector(".kit-menu-at-point")');
  assert.equal(await focused(page), 'Open a menu here');

  // Opened a second time to show that a click elsewhere closes it as Escape does.
  await person.click('#open-menu');
  await until('document.querySelector(".kit-menu-at-point")');
  await person.click('h1');
  await until('!document.querySelector(".kit-menu-at-point")');
});

test('a dialog keeps the focus, lets its own menus open, and gives the focus back', async () => {
  const page = await gallery;
  const { person, until } = page;
  await person.read('document.querySelector("#open-dialog").scrollIntoView()');
  await person.click('#open-dialog');
  await until('document.querySelector("dialog[open][aria-modal=true]")');
  for (let press = 0; press < 5; press += 1) {
    await person.press('Tab');
    assert.equal(
      await person.read('document.activeElement.closest("dialog, body").tagName !== "MAIN"'),
      true,
    );
  }
  await person.click('#dialog-menu');
  await until('document.activeElement.role === "menuitem"');
  // The menu's items have to lie inside the dialog's element, so that the focus doesn't leave the
  // dialog with them.
  assert.equal(await person.read('Boolean(document.activeElement.closest("dialog"))'), true);
  await person.press('Escape');
  await until('!document.querySelector(".kit-menu-at-point")');
  assert.equal(
    await person.read('Boolean(document.querySelector("dialog[open]"))'),
    true,
    'one Escape, one layer',
  );
  // The first Escape closed the menu alone; this one reaches the dialog.
  await person.press('Escape');
  await until('!document.querySelector("dialog")');
  assert.equal(await focused(page), 'Open a dialog');
});

test('a switch that is off for a reason stays in reach, tells the reason and does not switch', async () => {
  const { person, until } = await gallery;
  // Found by `ariaDisabled`, as a control with the native `disabled` couldn't take the focus and
  // so couldn't tell its reason.
  const off = '[...document.querySelectorAll("[role=switch]")].find((each) => each.ariaDisabled === "true")';
  // The focus goes to the neighbour before it, if there is one, so that it really moves to the
  // switch. `focusVisible` makes it count as focus from the keyboard.
  await person.read(`${off}.previousElementSibling?.focus(), ${off}.focus({ focusVisible: true })`);
  await until('document.querySelector(".kit-rest-words")?.textContent === "Connect a subscription first"');
  // The same words have to be the switch's description, for those who don't see the ones that pop
  // up.
  assert.equal(
    await person.read(`document.getElementById(${off}.getAttribute("aria-describedby")).textContent`),
    'Connect a subscription first',
  );
  // Neither the keyboard nor a scripted click may turn it on.
  await person.press(' ');
  await person.read(`${off}.click()`);
  assert.equal(await person.read(`${off}.ariaChecked`), 'false');
  // The first switch on the page shows that the same key does work where no reason holds it back.
  const other = 'document.querySelector("[role=switch]")';
  await person.read(`${other}.focus()`);
  await person.press(' ');
  await until(`${other}.ariaChecked === "false"`);
});

test('a message is sent by Enter alone, and its limit is told once', async () => {
  const { person, until } = await gallery;
  const field = 'document.querySelector("[data-message-field=main-message]")';
  const said = 'document.querySelector("[role=status]").textContent';
  // `insertText` goes through the browser's editing and fires input events as typing does, which
  // setting `value` by script wouldn't. Selecting all first makes the text replace what was there.
  const type = (text: string) =>
    person.read(
      `${field}.focus(), document.execCommand("selectAll"), document.execCommand("insertText", false, ${JSON.stringify(text)})`,
    );
  // Neither field may draw an outline or a shadow on itself when focused.
  for (const name of ['main-message', 'reply']) {
    const style = `getComputedStyle(document.querySelector("[data-message-field=${name}]"))`;
    await person.read(`document.querySelector("[data-message-field=${name}]").focus()`);
    assert.deepEqual(await person.read(`[${style}.outlineStyle, ${style}.boxShadow]`), ['none', 'none']);
  }
  await type('x'.repeat(121));
  await until(`${said}.startsWith("This message is too long")`);
  // The observer starts once the warning stands, so `told` counts later changes alone. The
  // expression ends in `told`, which gives the 0 that is compared below.
  const told = await person.read(`(globalThis.told = 0, new MutationObserver(() => told++).observe(
    document.querySelector("[role=status]"), { childList: true, characterData: true, subtree: true }), told)`);
  // 140 characters are still too many: the status must not change again, and Enter must leave the
  // text in the field, hence 0, 0 and 140.
  await type('x'.repeat(140));
  await person.press('Enter');
  assert.deepEqual(
    [told, await person.read('told'), await person.read(`${field}.value.length`)],
    [0, 0, 140],
  );
  // Text within the limit empties the status. Then Shift+Enter breaks the line, and Enter alone
  // sends and clears the field.
  await type('Tidy the shop');
  await until(`${said} === ""`);
  await person.press('Shift+Enter');
  assert.equal(await person.read(`${field}.value`), 'Tidy the shop\n');
  await person.press('Enter');
  await until(`${field}.value === ""`);
});

test('a pasted secret keeps its lines, masked', async () => {
  const { person, until } = await gallery;
  // A paste event made by script inserts nothing by itself, so the value can come just from the
  // kit's own handler.
  await person.read(`(() => {
    const field = document.querySelector('input[type=password]');
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'one\\r\\ntwo');
    field.focus();
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  })()`);
  // A password input drops line breaks from its value, which would leave 6 characters of
  // `one\r\ntwo`. With something in their place it is 3 + 2 + 3 = 8.
  await until('document.querySelector("input[type=password]").value.length === 8');
});

test('a group reveals its body when it is opened, and not when it was open from the start', async () => {
  // `body` is the element after a group's head. A closed group has none, so `Done` gives `null` at
  // first, while `Backlog` is open but carries no reveal mark.
  const { person, until } = await gallery;
  const body = (label: string) =>
    `[...document.querySelectorAll(".kit-disclosure-head")].find((each) => each.textContent.startsWith("${label}")).nextElementSibling`;
  assert.equal(await person.read(`${body('Backlog')}.dataset.inPlaceReveal ?? null`), null);
  assert.equal(await person.read(`${body('Done')}`), null);
  // The first head on the page belongs to `Done`; opening it by hand is what sets the mark.
  await person.read('document.querySelector(".kit-disclosure-head").click()');
  await until(`${body('Done')}?.dataset.inPlaceReveal === "drift"`);
});

test('who asks for less motion gets cuts, and keeps short fades', async () => {
  const { person, until } = await calmStage.open('gallery');
  // Movement drops to 0 ms, while the fade keeps its 160 ms and the label's delay its 500 ms.
  const tokens = ['--dur-med', '--dur-popover-out', '--dur-fade', '--delay-label'];
  assert.deepEqual(
    await person.read(
      `${JSON.stringify(tokens)}.map((name) => getComputedStyle(document.body).getPropertyValue(name))`,
    ),
    ['0ms', '0ms', '160ms', '500ms'],
  );
  await person.read('document.querySelector("#open-menu").scrollIntoView()');
  await person.click('#open-menu');
  await until('document.querySelector(".kit-menu-at-point")');
  await person.press('Escape');
  // Read at once, without `until`: with no time for leaving, the menu has to be gone right after
  // the key.
  assert.equal(await person.read('document.querySelector(".kit-menu-at-point")'), null);
});

test('a short window takes its height from the air around the stage', async () => {
  const { person } = await gallery;
  // Inside a frame, the window's height is the frame's, so one page can measure five heights
  // without being resized itself.
  const floors = await person.read(`Promise.all([1000, 864, 792, 720, 600].map(async (height) => {
    const frame = document.createElement('iframe');
    frame.style.height = height + 'px';
    frame.srcdoc = '<link rel="stylesheet" href="' + document.querySelector('link[rel=stylesheet]').href + '">';
    document.body.append(frame);
    await new Promise((resolve) => { frame.onload = resolve; });
    const style = getComputedStyle(frame.contentDocument.documentElement);
    return Math.round(Number.parseFloat(style.getPropertyValue('--prompt-floor')));
  }))`);
  // The floor is 96 from 864 pixels up and 12 from 720 down; 792 lies halfway between, and so does
  // 54.
  assert.deepEqual(floors, [96, 96, 54, 12, 12]);
});

test('a document that loads the kit as a module gets its styles with it', async () => {
  const { person } = await gallery;
  // Counts the adopted sheets before the import and looks at later ones alone, so that styles the
  // page already had can't pass for the module's.
  const kit = await person.read(`(async () => {
    const before = document.adoptedStyleSheets.length;
    const { default: ui } = await import('https://lib.app-frame.invalid/ui.mjs');
    const rules = document.adoptedStyleSheets.slice(before).flatMap((sheet) => [...sheet.cssRules]);
    return [typeof ui.Button, rules.some((rule) => rule.selectorText === '.kit-button')];
  })()`);
  assert.deepEqual(kit, ['function', true]);
});
