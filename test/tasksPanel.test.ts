/*
 * Fills a home with 500 tasks and works its panel from the window with keys and commands: opening
 * and folding, searching, pinning, and opening a task. The panel lives in a frame of its own, so
 * its state is read by expressions evaluated there, while the message field and the stage are read
 * in the window around it. Each step starts from where the last one left the focus, so their order
 * matters. In between, a change made in the core shows how much of the list is drawn again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { becomesInFrame, readInFrame } from './standins/frameDocuments.ts';
import { openWindow } from './standins/homeWindow.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const TASKS = 500;

test('the captain works through 500 tasks by keyboard alone, and a change draws one row anew', async (t) => {
  const home = await TalkingHome.start(testFolder(t));
  t.after(() => home.core.dispose());
  const { tasks } = home.core.services;
  const file = (
    id: string,
    title: string,
    more: { readonly parentId?: string; readonly priority?: number } = {},
  ) => tasks.create({ id, title, prompt: '', repoId: null, startPolicy: 'on-request', ...more });
  tasks.atomic(() => {
    file('trip', 'Plan the trip', { priority: 0 });
    for (const part of ['hotel', 'train']) file(part, `Book the ${part}`, { parentId: 'trip' });
    // The trip and its two parts make three, and places 3 to 499 add 497, which comes to 500.
    for (let place = 3; place < TASKS; place += 1) file(`t${place}`, `Mend number ${place}`);
  });

  const { person, until, window } = await openWindow(t, home, { 'amx:app:first-run': () => EMPTY_FIRST_RUN });
  const read = (expression: string) => readInFrame('[data-now-groups]', expression);
  const becomes = (expression: string, value: unknown) =>
    becomesInFrame('[data-now-groups]', expression, value);
  // Each key is awaited before the next, since a later key acts on the focus that the earlier one
  // left.
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await person.press(key);
  };
  const command = (name: string) => window.push('amx:keyboard:command', { command: name });
  // The name holds the group as well as the task, so one task changes its name on moving: 'row
  // backlog t42' becomes 'row pinned t42'.
  const FOCUSED = 'document.activeElement.dataset.nowNav';
  const row = (id: string) => `document.querySelector('[data-now-row="${id}"]')`;

  await until(`document.querySelector('[data-side-panel="now"] iframe')`);
  await becomes('document.querySelector("[data-now-count]").textContent', String(TASKS));
  // The command is repeated until the keyboard has arrived in the frame, however many regions come
  // before it. The pause lets the focus move before it is read again.
  while (!(await read('document.hasFocus()'))) {
    command('regions.next');
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  await becomes(FOCUSED, 'group backlog');
  // The search takes the keyboard from the message, and gives it to the list when it closes.
  await person.read('document.querySelector("[data-message-field=main-message]").focus()');
  command('panel:now:find');
  // A frame keeps its active element even while the focus is elsewhere, so hasFocus is asked as
  // well.
  await becomes(`document.hasFocus() && ${FOCUSED}`, 'query');
  await press('Escape');
  await becomes(FOCUSED, 'group backlog');

  // Right opens the group, left folds the parts away.
  await press('ArrowRight', 'ArrowDown');
  await becomes(FOCUSED, 'row backlog trip');
  assert.equal(await read(`${row('hotel')} !== null`), true);
  await press('ArrowLeft');
  // Folded, hotel and train have no rows of their own and show as two marks within the row of the
  // trip.
  await becomes(`${row('trip')}.querySelectorAll('[data-now-part=rest]').length`, 2);
  assert.equal(await read(`${row('hotel')} === null`), true);
  // The panel keeps that, also for its next page.
  const chevron = `document.querySelector('[data-side-panel="now"] header [aria-expanded]')`;
  await person.read(`${chevron}.click()`);
  await until(`!document.querySelector('[data-side-panel="now"] iframe')`);
  await person.read(`${chevron}.click()`);
  // The frame has just been built anew and its row may not be there yet, hence the question mark
  // after it.
  await becomes(`${row('trip')}?.querySelectorAll('[data-now-part=rest]').length`, 2);

  // A change in the core draws its own row anew, and no other.
  await read(`(() => {
    globalThis.drawn = new Set();
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const element = target instanceof Element ? target : target.parentElement;
        drawn.add(element.closest('[data-now-row]')?.dataset.nowRow ?? element.outerHTML.slice(0, 80));
      }
    }).observe(document.querySelector('[data-now-groups]'), { subtree: true, childList: true, characterData: true, attributes: true });
  })()`);
  tasks.updateFields('t100', { title: 'Mend it well' }, 'captain');
  await becomes(`${row('t100')}.querySelector('[data-now-title]').textContent`, 'Mend it well');
  // The set must hold t100 and nothing else. A change outside the rows would add the start of that
  // element's HTML, so a failure shows what was drawn.
  assert.equal(await read('[...drawn].join()'), 't100');

  // Found, pinned and opened without the pointer.
  command('panel:now:find');
  await becomes(FOCUSED, 'query');
  await read(`document.execCommand('insertText', false, 'number 42')`);
  // 'number 42' is found in t42 and in t420 to t429: 1 + 10 = 11 rows.
  await becomes('document.querySelectorAll("[data-now-row]").length', 11);
  await press('ArrowDown');
  await becomes(FOCUSED, 'row backlog t42');
  // Space opens the menu of the row, End goes to its last item, and Enter chooses that, which pins
  // the task.
  await press(' ');
  await becomes('document.activeElement.role', 'menuitem');
  await press('End', 'Enter');
  await becomes(`document.querySelector('[data-now-group=pinned] [data-now-row]')?.dataset.nowRow`, 't42');
  assert.ok(tasks.get('t42')?.pinnedAt);
  // The row went from where the keyboard was: the next one has it.
  await becomes(FOCUSED, 'row backlog t420');
  // Focus moved by script must still show its ring, or somebody without a pointer would lose their
  // place.
  assert.equal(await read('document.activeElement.matches(":focus-visible")'), true);
  await press('Escape', 'Home');
  await becomes(FOCUSED, 'row pinned t42');
  await press('Enter');
  await until(
    `document.querySelector('[data-stage-entry=shown] [data-card-title]')?.textContent === 'Mend number 42'`,
  );
  // Only the presence of the attribute is asked, as its value may be an empty string.
  await becomes(`'nowSelected' in ${row('t42')}.dataset`, true);
  await window.close();
});
