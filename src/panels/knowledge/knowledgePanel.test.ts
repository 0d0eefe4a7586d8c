import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { readInFrame, untilInFrame } from '../../../test/standins/frameDocuments.ts';
import { knowledgeAnswers } from '../../../test/standins/knowledgeAnswers.ts';
import { CALM, PageStage } from '../../../test/standins/page.ts';
import { untilTaken } from '../../../test/standins/untilTaken.ts';

const { answers, changes } = knowledgeAnswers();
/**
 * Looked for word for word inside a single-quoted string at the end, so an apostrophe here would
 * break that expression.
 */
const reason = 'Knowledge could not be read, so this version leaves it untouched.';
/**
 * Read at each call of the answer below, so setting it in the middle of the test changes what the
 * next read gets.
 */
let isBroken = false;
const stage = new PageStage(CALM, {
  ...answers,
  'amx:knowledge:collections': () =>
    isBroken ? { state: 'unavailable', reason } : (answers['amx:knowledge:collections']?.() ?? assert.fail()),
  'amx:cards:list': () => [],
  'amx:feed:recent': () => [{ at: 1, kind: 'ok', text: 'Merged it' }],
  'amx:plugins:db': () => ({}),
  'amx:tasks:board': () => ({ seq: 1, at: 1, projects: [], links: [], tasks: [] }),
});
after(() => stage.close());

/**
 * Source text that runs in the page, not an element, so it can be built into longer expressions.
 */
const PANEL = `document.querySelector('[data-side-panel="knowledge"]')`;
/**
 * `Boolean` makes a found element count as true and a missing one as false.
 */
const within = (expression: string) => untilInFrame('.know', `Boolean(${expression})`);
/**
 * The selector lands between single quotes, so its own quotes have to be double.
 */
const focused = (selector: string) => within(`document.activeElement.matches('${selector}')`);
const inspects = (id: string) =>
  within(`document.querySelector('[data-know-inspector="${id}"] [data-know-title]')`);

test('what is known is found, read, corrected and removed by keys alone', async () => {
  const { window, person, until } = await stage.open('window');
  // A spread string gives one key for each character, while names such as 'Enter' stay whole.
  const walk = async (...keys: readonly string[]) => {
    for (const key of keys) await person.press(key);
  };
  // The panel counts its concepts even while folded, and it has to stay folded after the card
  // opens.
  await until(
    `${PANEL}?.matches('[data-side-panel-collapsed]') && ${PANEL}.innerText.includes('25 concepts')`,
  );
  window.push('amx:keyboard:command', { command: 'commands.search' });
  await until(`document.activeElement.role === 'combobox'`);
  await walk(...'open knowledge');
  // Enter waits until a single option is left, so it can't take another command.
  await until(`document.querySelectorAll('[role=option]').length === 1`);
  await walk('Enter');
  await focused('[data-know-drawing]');
  await within(`document.querySelectorAll('.know-node').length === 25`);
  assert.equal(await person.read(`${PANEL}.matches('[data-side-panel-collapsed]')`), true, 'it stays folded');

  // The camera turns by keys and comes home; the arrows choose, Enter reads, and Escape comes back.
  const camera = () =>
    readInFrame('.know', `document.querySelector('[data-know-drawing]').dataset.knowCamera`);
  // The camera is compared as the text of its data attribute, so coming home means exactly the
  // same text.
  const home = await camera();
  await walk('Shift+ArrowRight', 'Shift+ArrowUp', '+');
  // `notEqual` looks only once, so the spoken words are waited for before the camera is read.
  await within(`document.querySelector('[data-know-said]').innerText !== ''`);
  assert.notEqual(await camera(), home);
  await walk('0');
  await within(`document.querySelector('[data-know-drawing]').dataset.knowCamera === '${home}'`);
  await walk('ArrowLeft');
  // With no concept lit, `nodeTowards` gives the one nearest the middle. Which one that is doesn't
  // matter here, only that its id begins as a concept's does.
  await within(`document.querySelector('[data-know-inspector^="c-"] [data-know-title]')`);
  await walk('Enter');
  await focused('[data-know-tab=overview]');
  await walk('ArrowLeft');
  await focused('[data-know-tab=sources]');
  await walk('ArrowRight');
  await focused('[data-know-tab=overview]');
  await walk('Escape');
  await focused('[data-know-drawing]');

  // A list has pages, and is narrowed by words.
  await walk('Shift+Tab', 'ArrowRight');
  await focused('[data-know-tab=concepts][aria-selected=true]');
  // The first page holds 20 of the 25 concepts, and so has no page before it.
  await within(`document.querySelectorAll('.know-pane [data-know-row]').length === 20`);
  await within(`document.querySelector('.know-pager button:disabled').innerText === 'Previous'`);
  await walk('Shift+Tab');
  await focused('.know-find input');
  await walk(...'mirrors');
  await within(`document.querySelectorAll('.know-pane [data-know-row]').length === 1`);
  await walk('ArrowDown');
  await focused('[data-know-row="c-regist"]');
  await walk('Enter');
  await inspects('c-regist');
  await focused('[data-know-tab=overview]');
  await walk('Escape');
  await focused('[data-know-row="c-regist"]');
  // The first Escape went from the inspector back to the row; this one drops the search, and all
  // 20 rows return.
  await walk('Escape');
  await within(`document.querySelectorAll('.know-pane [data-know-row]').length === 20`);

  // A press at the graph chooses, and a drag only turns it.
  await readInFrame('.know', `document.querySelector('[data-know-tab=graph]').click()`);
  await within(`document.querySelector('[data-know-node="c-lock00"]')`);
  // Gives the centre of a box and then its left and top edge. For the frame only the last two are
  // used.
  const box = `(({ x, y, width, height }) => [x + width / 2, y + height / 2, x, y])`;
  const [, , left = 0, top = 0] = (await person.read(
    `${box}(document.querySelector('[data-response-card=panel] iframe').getBoundingClientRect())`,
  )) as number[];
  const nodeAt = async (id: string) => {
    const hit = `document.querySelector('[data-know-node="${id}"] .know-hit').getBoundingClientRect()`;
    const [x = 0, y = 0] = (await readInFrame('.know', `${box}(${hit})`)) as number[];
    // A box inside the frame is measured from the frame's corner, but the pointer moves in the
    // window: a frame at 300 and a centre at 120 give 420.
    return { x: left + x, y: top + y };
  };
  const chosen = () =>
    readInFrame('.know', `document.querySelector('.know-inspector').dataset.knowInspector`);
  const start = await nodeAt('c-lock00');
  await person.drag(start, { x: start.x + 40, y: start.y });
  await within(`document.querySelector('[data-know-drawing]').dataset.knowCamera !== '${home}'`);
  // The drag began on another concept, yet the inspector still shows the one that was read in the
  // list.
  assert.equal(await chosen(), 'c-regist');
  // The name of one concept can lie over another, and would take its press.
  const [free, x, y] = (await readInFrame(
    '.know',
    `[...document.querySelectorAll('.know-node:not([aria-selected=true])')].flatMap((node) => {
      const [x, y] = ${box}(node.querySelector('.know-hit').getBoundingClientRect());
      return document.elementFromPoint(x, y)?.closest('.know-node') === node ? [[node.dataset.knowNode, x, y]] : [];
    })[0]`,
  )) as [string, number, number];
  // `free` was picked among the concepts not selected, so seeing it in the inspector shows that
  // this press chose it.
  await untilTaken(
    async () => (await person.holdAt({ x: left + x, y: top + y }))(),
    async () => (await chosen()) === free,
  );

  // A direction is reworded and removed, each only once the captain has said so.
  await person.click('[data-panel-button="directions"]');
  await focused('[data-know-row="squash"]');
  await walk('ArrowDown', 'ArrowDown');
  await focused('[data-know-row="tests"]');
  await walk('Enter');
  await inspects('tests');
  await focused('[data-know-tab=overview]');
  // Two stops before the tabs is the button that opens the editor; the one stop between them, used
  // further down, removes.
  await walk('Shift+Tab', 'Shift+Tab', 'Enter');
  await focused('.know-edit textarea');
  await walk(...' Ok?', 'Tab', 'Enter');
  await within(`document.querySelector('[data-know-said]').innerText === 'Saved.'`);
  window.push('amx:knowledge:changed', { ok: true });
  await within(`document.querySelector('[data-know-title]').innerText.endsWith('Ok?')`);
  await focused('[data-know-tab=overview]');
  await walk('Shift+Tab', 'Enter');
  await within(`document.activeElement.innerText === 'Confirm removal'`);
  // Only the rewording has been sent so far: asking for the removal writes nothing until it is
  // confirmed.
  assert.equal(changes.length, 1);
  await walk('Enter');
  await within(`document.querySelector('[data-know-said]').innerText === 'Removed'`);
  window.push('amx:knowledge:changed', { ok: true });
  await within(`!document.querySelector('[data-know-row="tests"]')`);
  const text = 'Run the slow tests only before a release. Ok?';
  // The rewording raised the revision from 3 to 4. A removal that still carried 3 would mean that
  // the direction wasn't read again after the push.
  assert.deepEqual(changes, [
    { op: 'revise', id: 'tests', revision: 3, text },
    { op: 'retire', id: 'tests', revision: 4 },
  ]);

  // Escape leaves the inspector, then the page, and then closes the card.
  while (await person.read(`document.querySelector('[data-response-card=panel]') !== null`)) {
    await walk('Escape');
    // Gives the card time to go before the loop looks for it again.
    await new Promise((resolve) => setTimeout(resolve, 200));
  }

  // What can't be read is never shown as empty.
  isBroken = true;
  // The flag alone changes nothing on the page; this push is what makes it read again.
  window.push('amx:knowledge:changed', { ok: true });
  await until(`${PANEL}.innerText.includes("Can't be read")`);
  await person.click('[data-panel-button="directions"]');
  await until(`document.querySelector('[data-response-card=panel] iframe')`);
  await untilInFrame('.kit-empty', `document.body.innerText.includes('${reason}')`);
  await window.close();
});
