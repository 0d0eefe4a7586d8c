import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import { overlayRunsCommand } from '../../common/cardOverlay.ts';

const card = (id: string): Card => ({
  id,
  title: `Card ${id}`,
  body: '<p>The menu of the settings opens under the window. It can open above it instead.</p>',
  actions: [
    { id: 'later', label: 'Not now' },
    { id: 'go', label: 'Go on', default: true },
  ],
  author: 'crewmate',
  priority: 30,
  meta: 'crewmate 1',
  status: 'ready',
  createdAt: 1,
  lifecycleId: `${id}-1`,
  offerId: `${id}-o1`,
  seen: true,
});
/**
 * The handlers below fill both lists, and the tests read them to see what a page has sent.
 */
const opened: unknown[] = [];
const kept: string[] = [];
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [card('a'), card('b'), card('c')],
  'amx:overlay:open': (start) => {
    opened.push(start);
    return { lent: true };
  },
  'amx:overlay:start': () => ({ cardId: 'b', lent: { text: 'Merge it' } }),
  'amx:overlay:keep': (text) => {
    kept.push(text);
    return { ok: true };
  },
});
after(() => stage.close());

const FIELD = `document.querySelector('[data-message-field=main-message]')`;
const SHOWN = `document.querySelector('[data-stage-entry=shown]')`;

test("the cards' own window begins with the lent words and card, and runs what belongs to the card alone", async () => {
  const { window, person, until } = await stage.open('window', '?cards', { width: 560, height: 760 });
  // The list begins with card a, so standing on b shows that the start answer was followed.
  await until(`${SHOWN}?.dataset.entryId === 'b' && ${FIELD}?.value === 'Merge it'`);
  assert.equal(await person.read('document.title'), 'Cards');

  // The card keeps 16 pixels free on either side and ends above the message box.
  const inside = await person.read(`(() => {
    const card = ${SHOWN}.querySelector('.card-surface').getBoundingClientRect();
    const box = document.querySelector('.main-message').getBoundingClientRect();
    return card.left >= 16 && card.right <= innerWidth - 16 && card.bottom < box.top && box.bottom <= innerHeight;
  })()`);
  assert.equal(inside, true, 'the card stands over the message, both whole');

  // The refused command goes first: once the second has led from b to c, the first has had its
  // turn, and the missing settings tab means something.
  window.push('amx:keyboard:command', { command: 'settings.open' });
  window.push('amx:keyboard:command', { command: 'cards.next' });
  await until(`${SHOWN}?.dataset.entryId === 'c'`);
  assert.equal(await person.read(`document.querySelector('[data-settings-tab]')`), null);

  // Inserting through the browser's editing raises the input events that typing would, which
  // setting the value would not.
  await person.read(`(${FIELD}.focus(), document.execCommand('insertText', false, ' now'))`);
  await until(`${FIELD}.value === 'Merge it now'`);
  assert.equal(kept.at(-1), 'Merge it now');
});

test('a window lends its words, and takes what comes back in front of newer ones', async () => {
  const { window, person, until } = await stage.open('window');
  await until(`${SHOWN} && ${FIELD}`);
  // Card a is on top here, so the lent pair below is a with these words.
  await person.read(`(${FIELD}.focus(), document.execCommand('insertText', false, 'Merge it'))`);
  window.push('amx:keyboard:command', { command: 'cards.own-window' });
  await until(`${FIELD}.value === ''`);
  assert.deepEqual(opened, [{ cardId: 'a', text: 'Merge it' }]);
  // The field still has the focus, so this lands in it as newer text while the first words are
  // away.
  await person.read(`document.execCommand('insertText', false, 'Wait')`);
  window.push('amx:overlay:returned', { text: 'Merge it now' });
  // The doubled backslash leaves the line break to be read by the page's script, not by this file.
  await until(`${FIELD}.value === 'Merge it now\\nWait'`);
});

test("the cards' own window runs no command that reaches past the card", () => {
  for (const id of ['cards.next', 'focus.card-actions', 'focus.main-message', 'choices.recommended'] as const)
    assert.equal(overlayRunsCommand(id), true, id);
  for (const id of ['cards.show-activity', 'commands.search', 'settings.open', 'cards.own-window'] as const)
    assert.equal(overlayRunsCommand(id), false, id);
});
