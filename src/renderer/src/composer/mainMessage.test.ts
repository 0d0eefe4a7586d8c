/*
 * Drives the drawn window with key presses, clicks and scripts run inside it, then checks the
 * field, the notices and the turns that reach `amx:converse`. One page is opened for the whole
 * run, so a test inherits what the one before left: an empty field, no open notice and an emptied
 * `sent`. Most checks wait with `until`, because store changes, drawing and focus follow a key
 * press with a delay.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import type { CaptainTurn } from '../../../shared/records/conversation.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';
import { presetKeymap } from '../../../shared/records/keymap.ts';

/**
 * Turns in the order in which they were sent. A test takes them out with `splice(0)`, so that the
 * next one compares only its own.
 */
const sent: (string | CaptainTurn)[] = [];
/**
 * What the page gets back for its calls. The emacs keymap matters to the test of deleting keys,
 * which presses Control+k and Control+y.
 */
const answers: HomeAnswers = {
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
  'amx:app:fence': () => ({ ok: true }),
  'amx:cards:list': () => [],
  'amx:converse': (turn) => {
    sent.push(turn);
    return { ok: true };
  },
  'amx:files:place': (path) => (path === null ? { kind: 'no-path' } : { kind: 'other' }),
  'amx:settings:keys:get': () => ({ saved: presetKeymap('emacs'), unreadable: false }),
};
const stage = new PageStage(CALM, answers);
/** Every test leaves the field empty. */
const opened = stage.open('window');
after(() => stage.close());

const FIELD = 'document.querySelector("[data-message-field=main-message]")';
/**
 * Deletes through the browser's editing, so that an input event tells the store; setting `value`
 * from a script would fire none.
 */
const EMPTY_FIELD = `(${FIELD}.select(), document.execCommand('delete'))`;
const NOTICE = 'document.querySelector("[data-composer-notice]")';

/**
 * Inserts at the caret as typing would, input event included. `JSON.stringify` makes the words a
 * quoted literal, so line breaks and quotes survive the trip into the script.
 */
const typeWords = ({ person }: ShownPage, words: string) =>
  person.read(`(${FIELD}.focus(), document.execCommand('insertText', false, ${JSON.stringify(words)}))`);

/** Drops or pastes a file that a page made, so that it has no place on disk. */
const give = (
  { person }: ShownPage,
  kind: 'drop' | 'paste',
  name: string,
  bytes: readonly number[],
  on = FIELD,
) =>
  person.read(`(() => {
    const data = new DataTransfer();
    data.items.add(new File([new Uint8Array(${JSON.stringify(bytes)})], '${name}'));
    const rest = { bubbles: true, cancelable: true };
    const event = '${kind}' === 'drop'
      ? new DragEvent('drop', { dataTransfer: data, ...rest })
      : new ClipboardEvent('paste', { clipboardData: data, ...rest });
    return ${on}.dispatchEvent(event);
  })()`);

test('Enter sends what was typed, and the up arrow brings it back only into an empty field', async () => {
  const page = await opened;
  const { person, until, window } = page;
  // The field is disabled while the message is refused, and a disabled field takes neither focus
  // nor words.
  await until(`${FIELD} && !${FIELD}.disabled`);
  window.push('amx:keyboard:command', { command: 'focus.main-message' });
  // The field takes the focus in a later animation frame, so typing must wait for it.
  await until(`document.activeElement === ${FIELD}`);
  await typeWords(page, 'Hello');
  await person.press('Shift+Enter');
  await typeWords(page, 'there');
  await person.press('Enter');
  await until(`${FIELD}.value === ''`);
  assert.deepEqual(sent.splice(0), [{ text: 'Hello\nthere' }]);
  // Sending alone does not report the turn here: this event does, and the recall further down
  // expects its words.
  window.push('amx:event', { type: 'user_turn', text: 'Hello\nthere', askId: 'a' });

  await person.press('Escape');
  assert.equal(await person.read('document.activeElement === document.body'), true);
  await typeWords(page, 'x');
  await person.press('ArrowUp');
  // The field has words in it, so the recall finds no room and the key does no more than move the
  // caret.
  assert.equal(await person.read(`${FIELD}.value`), 'x');
  await person.read(EMPTY_FIELD);
  await person.press('ArrowUp');
  // The doubled backslash leaves `\n` for the page to read. The caret belongs behind the last
  // letter: 5 + 1 + 5 = 11.
  await until(`${FIELD}.value === 'Hello\\nthere' && ${FIELD}.selectionEnd === 11`);
  await person.read(EMPTY_FIELD);
  // Twenty lines of 7 characters make 140, which tells this turn from the 11 characters of the
  // first, and they pass the 8 lines at which the field begins to scroll. The check on `scrollTop`
  // then shows that the caret at the end was brought into view.
  window.push('amx:event', { type: 'user_turn', text: 'A line\n'.repeat(20), askId: 'b' });
  await until(`document.querySelector('[data-last-turn]').textContent.includes('A line')`);
  await person.press('ArrowUp');
  await until(`${FIELD}.value.length > 100 && ${FIELD}.scrollTop > 50`);
  await person.read(EMPTY_FIELD);
});

test('feedback begins in the message, which says where it goes', async () => {
  const page = await opened;
  const { person, until, window } = page;
  window.push('amx:keyboard:command', { command: 'feedback.send' });
  await until(`document.activeElement === ${FIELD} && ${FIELD}.value === '/feedback '`);
  await until(`document.querySelector('[data-voice-input-hint=command]')?.textContent.includes('/feedback')`);
  await person.read(EMPTY_FIELD);
  await until(`!document.querySelector('[data-voice-input-hint]')`);
});

test('keys delete words and put them back, and the field can undo it', async () => {
  const page = await opened;
  const { person, until } = page;
  await typeWords(page, 'alpha beta gamma');
  // The caret stands at the end of the text, so there is nothing to take. The two word kills then
  // remove "gamma" and, with the space behind it, "beta ", from 16 characters to 11 to 6.
  await person.press('Control+k');
  await person.press('Alt+Backspace');
  await person.press('Alt+Backspace');
  await until(`${FIELD}.value === 'alpha '`);
  // Both kills come back as one piece, since the second began where the first had left the field.
  await person.press('Control+y');
  await until(`${FIELD}.value === 'alpha beta gamma'`);
  // One undo removes the whole piece, because it was put in by a single editing command.
  await person.read(`document.execCommand('undo')`);
  await until(`${FIELD}.value === 'alpha '`);
  await person.read(EMPTY_FIELD);
});

test('a file that lies nowhere on disk is refused, and what is dropped beside the field is ignored', async () => {
  const page = await opened;
  const { person, until } = page;
  const pdf = [0x25, 0x50, 0x44, 0x46, 0x00, 0xff];
  // `dispatchEvent` answers false when a handler cancelled the event, so false means that the page
  // dealt with the drop itself.
  assert.equal(await give(page, 'drop', 'plan.pdf', pdf), false);
  await until(`${NOTICE}?.dataset.composerNotice === 'file-not-local'`);
  assert.equal(await person.read(`${FIELD}.value`), '');
  await person.click('[data-composer-notice] button[aria-label="Dismiss notice"]');
  await until(`!${NOTICE}`);
  // Cancelled here too, which keeps the browser from acting on the file, yet no notice appears.
  // The earlier notice had to be dismissed first for that check to mean something.
  assert.equal(await give(page, 'drop', 'plan.pdf', pdf, 'document.querySelector("h1")'), false);
  assert.equal(await person.read(`Boolean(${NOTICE})`), false);

  const dropLink = (on: string) =>
    person.read(`(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData('text/uri-list', 'https://example.com/');
      return ${on}.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    })()`);
  // A dropped link is cancelled beside the field but left to the browser inside it.
  assert.deepEqual([await dropLink('document.querySelector("h1")'), await dropLink(FIELD)], [false, true]);
});

test('more than can be sent is not pasted, and the field says so', async () => {
  const page = await opened;
  const { person, until } = page;
  await until(`${FIELD} && !${FIELD}.disabled`);
  const paste = (length: number) =>
    person.read(`(() => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', 'x'.repeat(${length}));
      return ${FIELD}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    })()`);
  // An event made by a script inserts nothing by itself, so the field is still empty for the next
  // paste. The limit lies somewhere from 100,000 up to just under a million characters.
  assert.equal(await paste(100_000), true, 'left to the browser');
  assert.equal(await paste(1_000_000), false);
  await until(`${NOTICE}?.textContent.includes('too long to send')`);
  assert.equal(await person.read(`${FIELD}.value`), '');
  // Closes the notice for the tests that follow.
  await person.read(`${NOTICE}.querySelector('button')?.click()`);
});

test('pasted pictures and dropped texts go with the message, and can be taken off', async () => {
  const page = await opened;
  const { person, until } = page;
  const png = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
  const chip = (name: string) => `document.querySelector('[aria-label="Remove ${name}"]')`;
  await give(page, 'paste', 'shot.png', png);
  await give(page, 'drop', 'one.txt', [0x31]);
  await give(page, 'drop', 'two.txt', [0x32]);
  await until(`${chip('shot.png')} && ${chip('one.txt')} && ${chip('two.txt')}`);
  await person.read(`${chip('one.txt')}.click()`);
  await until(`!${chip('one.txt')}`);
  await person.read(`${FIELD}.focus()`);
  await person.press('Enter');
  // The chips leave once the message is sent, so their absence is the sign that `sent` can be
  // read.
  await until(`!${chip('two.txt')}`);
  // A message without words may go when something is attached. The picture travels as base64, the
  // text file as plain text, and the removed one.txt is missing.
  assert.deepEqual(sent.splice(0), [
    {
      text: '',
      images: [{ name: 'shot.png', mimeType: 'image/png', data: 'iVBORw0KGgo=' }],
      files: [{ name: 'two.txt', text: '2' }],
    },
  ]);
});
