import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type HomeAnswers, standInHome } from '../../../../../test/standins/standInHome.ts';
import { CONVERSE_TEXT_MAX_CHARS } from '../../../../shared/cards/limits.ts';
import { PASTED_FILE_MAX_BYTES, TURN_IMAGES_MAX } from '../../../../shared/records/attachment.ts';
import type { CaptainTurn } from '../../../../shared/records/conversation.ts';
import { EMPTY_FIRST_RUN } from '../../../../shared/records/firstRun.ts';
import { killRange } from '../../composer/killRange.ts';
import { liveTurn } from '../../conversation/liveTurn.ts';
import { createShellStore } from '../shellStore.ts';
import { revertControlFor } from './revertible.ts';
import { takePictures } from './takePictures.ts';

/**
 * Reading gives null for every key and writing keeps nothing, so no test can find state that an
 * earlier one stored.
 */
const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };

/** A window whose home answers each message when the test says so. */
function composerOf(answers: HomeAnswers = {}) {
  const sent: (string | CaptainTurn)[] = [];
  // One entry for each turn sent, in the order of sending. A receipt stays pending until the test
  // settles it by index, so awaiting a submit before that would hang.
  const receipts: PromiseWithResolvers<{ ok: true }>[] = [];
  // The given answers are spread last, so a test can add channels or replace the converse handler;
  // replacing it would leave sent and receipts empty.
  const home = standInHome({
    'amx:converse': (turn) => {
      sent.push(turn);
      const receipt = Promise.withResolvers<{ ok: true }>();
      receipts.push(receipt);
      return receipt.promise;
    },
    ...answers,
  });
  // The clock stands still at 7 000, which the tests on times and on the one-minute limit count
  // from.
  const store = createShellStore({ api: home.api, keySystem: 'ctrl', storage, now: () => 7_000 });
  store.setState({ firstRunSettled: true, firstRun: EMPTY_FIRST_RUN });
  // The state is fetched again on each call, as a result kept from before a change could show old
  // values.
  return { shell: () => store.getState(), store, sent, receipts };
}

const picture = (id: string) =>
  ({ id, name: '', preview: 'data:,', mimeType: 'image/png', data: 'AAAA' }) as const;
/**
 * The sequence number is included because the texts alone wouldn't show that one message had been
 * counted as two turns.
 */
const newest = (shell: Parameters<typeof liveTurn>[0]) => {
  const { turn, seq } = liveTurn(shell);
  return [turn?.you, turn?.previous?.you, seq];
};

test('a message leaves its field and is seen as sent at once, whoever tells of it first', async () => {
  const { shell, sent, receipts } = composerOf();
  shell().setInputText(' Hello\nthere ');
  shell().attachPictures([picture('a')]);
  shell().attachText({ name: 'log.txt', text: 'x' });
  const first = shell().submit();
  // Checked before anything is awaited: the field, pictures and pastes must empty in the
  // synchronous part of submit, not when the receipt comes.
  assert.deepEqual([shell().inputText, shell().attachments, shell().pastes], ['', [], []]);
  assert.deepEqual(newest(shell()), ['Hello\nthere', undefined, 1]);
  assert.equal(shell().firstRun?.firstTurnAt, 7_000);

  shell().setInputText('And more');
  const second = shell().submit();
  shell().setInputText('typed since');
  assert.deepEqual(newest(shell()), ['And more', 'Hello\nthere', 2]);
  // The event for the first message arrives while the second is already the newest and neither
  // receipt is in. It has to be matched to the message already shown, so the order and the count
  // of 2 stay.
  shell().applyEvent({ type: 'user_turn', text: 'Hello\nthere', askId: 'one' });
  assert.deepEqual(newest(shell()), ['And more', 'Hello\nthere', 2]);
  receipts[0]?.resolve({ ok: true });
  await first;
  shell().applyEvent({ type: 'user_turn', text: 'And more', askId: 'two' });
  receipts[1]?.resolve({ ok: true });
  await second;
  assert.deepEqual(newest(shell()), ['And more', 'Hello\nthere', 2]);
  assert.deepEqual([shell().inputText, shell().outgoing], ['typed since', []]);
  // Strict comparison tells a missing key from one that holds undefined, so a turn without
  // attachments must leave out images and files altogether.
  assert.deepEqual(sent, [
    {
      text: 'Hello\nthere',
      images: [{ mimeType: 'image/png', data: 'AAAA' }],
      files: [{ name: 'log.txt', text: 'x' }],
    },
    { text: 'And more' },
  ]);
});

test("what the home doesn't take comes back, in front of what was typed since", async () => {
  const { shell, receipts } = composerOf();
  shell().setInputText('One');
  shell().attachPictures([picture('a')]);
  const sending = shell().submit();
  // The caret is put after the "t". When "One" and a line break come back in front, it moves by 3
  // + 1, from 1 to 5, and so stays at the same place in the typed words.
  shell().setInputText('two', 1);
  receipts[0]?.reject(new Error('Your steerwright has no model.'));
  // A refusal ends up in the notice and not in the promise; if submit rejected, this await would
  // fail the test.
  await sending;
  assert.deepEqual([shell().inputText, shell().inputCaret], ['One\ntwo', 5]);
  assert.equal(shell().attachments.length, 1);
  assert.deepEqual(shell().composerNotice, { kind: 'refused', words: 'Your steerwright has no model.' });
  assert.deepEqual(newest(shell()), [undefined, undefined, 0]);
});

test('a message goes only when it can', async () => {
  const { shell, store, sent } = composerOf();
  const tries: readonly (readonly [string, () => void])[] = [
    ['nothing to say', () => shell().setInputText(' \n')],
    ['too long', () => shell().setInputText('x'.repeat(CONVERSE_TEXT_MAX_CHARS + 1))],
    ['the gate is open', () => store.setState({ firstRun: { ...EMPTY_FIRST_RUN, gateOpen: true } })],
  ];
  // The open gate comes last because nothing in the loop closes it again. The words are read after
  // the preparation, since a message that can't go must stay in the field exactly as it was.
  for (const [name, prepare] of tries) {
    shell().setInputText('Hello');
    prepare();
    const words = shell().inputText;
    await shell().submit();
    assert.deepEqual([sent.length, shell().inputText], [0, words], name);
  }
  // The gate is closed again here, so that only the closed contact can hold back the "Hello" still
  // in the field.
  store.setState({
    firstRun: EMPTY_FIRST_RUN,
    thisMac: {
      role: 'view',
      name: 'Studio',
      address: '',
      joinedAt: 0,
      contact: 'closed',
      readOnly: null,
      heardAt: null,
    },
  });
  await shell().submit();
  assert.deepEqual(shell().composerNotice, {
    kind: 'refused',
    words: 'Changes are off until Studio is back',
  });
  assert.equal(sent.length, 0);
});

test('a message says what the window showed while it was written', async () => {
  const { shell, sent } = composerOf();
  shell().openBrowserView('task-1');
  shell().setInputText('This button');
  // Not awaited, because its receipt is never settled. The turn has already reached the home by
  // the time submit returns its promise.
  void shell().submit();
  assert.deepEqual(sent, [{ text: 'This button', taskId: 'task-1' }]);
});

test('a starting sentence takes the place of the one before it, and never of typed words', () => {
  const { shell } = composerOf();
  // The steps share one store and build on each other, so their order matters. Repeating a
  // sentence changes nothing, a different one replaces only the sentence and puts the caret after
  // it, at 23, and once the sentence has been typed over, the next goes in front of all the words.
  const steps: readonly (readonly [() => void, string, number])[] = [
    [() => shell().beginDraft('Clone the project at '), 'Clone the project at ', 21],
    [
      () => shell().setInputText('Clone the project at git.example.com'),
      'Clone the project at git.example.com',
      36,
    ],
    [() => shell().beginDraft('Clone the project at '), 'Clone the project at git.example.com', 36],
    [() => shell().beginDraft('Start a project called '), 'Start a project called git.example.com', 23],
    [() => shell().setInputText('Please start it'), 'Please start it', 15],
    [() => shell().beginDraft('Work in the folder '), 'Work in the folder Please start it', 19],
  ];
  for (const [step, words, caret] of steps) {
    step();
    assert.deepEqual([shell().inputText, shell().inputCaret], [words, caret]);
  }
});

test('the last message comes back only into an empty field', () => {
  const { shell } = composerOf();
  assert.equal(shell().recallLast(), false);
  shell().applyEvent({ type: 'user_turn', text: 'Hello' });
  shell().setInputText('typed');
  assert.equal(shell().recallLast(), false);
  assert.equal(shell().inputText, 'typed');
  shell().setInputText('');
  assert.equal(shell().recallLast(), true);
  assert.equal(shell().inputText, 'Hello');
});

test('the newest message can be replaced or taken back for a minute', async () => {
  const asked: string[] = [];
  const { shell, store, sent, receipts } = composerOf({
    'amx:conversation:take-back': (askId) => {
      asked.push(askId);
      return { outcome: 'undoing' };
    },
  });
  // Tells of the same message again with another time. The field is emptied first because
  // recallLast fills only an empty one.
  const say = (sentAt: number) => {
    shell().applyEvent({ type: 'user_turn', text: 'Light', askId: 'one', sentAt });
    shell().setInputText('');
    shell().recallLast();
  };
  // One millisecond over the minute: the text may be recalled, but it replaces nothing. The
  // take-back that follows must not reach the home, which the single entry in asked confirms at
  // the end.
  say(7_000 - 60_001);
  assert.equal(shell().replacing, null);
  await shell().takeBackLast();
  say(7_000 - 60_000);
  const first = shell().submit({ asNew: true });
  receipts[0]?.resolve({ ok: true });
  await first;
  say(7_000);
  const second = shell().submit();
  receipts[1]?.resolve({ ok: true });
  await second;
  // A turn sent as a plain string would give false here and fail, so both must be objects. The
  // first went with asNew and names no message to replace.
  assert.deepEqual(
    sent.map((turn) => typeof turn !== 'string' && turn.replaces),
    [undefined, 'one'],
  );
  say(7_000);
  const third = shell().submit();
  receipts[2]?.reject(new Error('The disk is full.'));
  await third;
  // After a failure the link to the replaced message returns with the text, so a second try would
  // still replace it instead of adding a new one.
  assert.deepEqual([shell().inputText, shell().replacing], ['Light', 'one']);
  await shell().takeBackLast();
  assert.deepEqual([asked, shell().lastTurn?.takenBack, shell().replacing], [['one'], true, null]);
  assert.equal(revertControlFor(store.getState(), 7_000), undefined);
});

test('a message takes what it has room for', () => {
  const { shell } = composerOf();
  const many = Array.from({ length: TURN_IMAGES_MAX - 1 }, (_, place) => picture(`${place}`));
  shell().attachPictures(many);
  assert.equal(shell().composerNotice, null);
  // One place is left, so the first of the two is taken and the other refused; a batch that
  // doesn't fit isn't dropped whole.
  shell().attachPictures([picture('last'), picture('over')]);
  assert.equal(shell().attachments.at(-1)?.id, 'last');
  assert.deepEqual(shell().composerNotice, { kind: 'pictures-max' });
  assert.deepEqual(takePictures(['held'], ['a', 'b'], TURN_IMAGES_MAX), { taken: [], refused: true });

  // The limit counts bytes, not characters: "é" takes two in UTF-8, so this text is two bytes over
  // although it has only about half as many characters.
  shell().attachText({ text: 'é'.repeat(PASTED_FILE_MAX_BYTES / 2 + 1) });
  assert.deepEqual(shell().composerNotice, { kind: 'file-too-big' });
  // The refused file took up no place, so four of these five fit, and the newer notice replaces
  // the one about size.
  for (const text of ['1', '2', '3', '4', '5']) shell().attachText({ text });
  assert.deepEqual(
    shell().pastes.map(({ text }) => text),
    ['1', '2', '3', '4'],
  );
  assert.deepEqual(shell().composerNotice, { kind: 'texts-max' });
});

// Each case gives the text, the caret, the command and the words it removes. With the caret at 5
// in "one\ntwo" the kill back to the line's start takes "t"; at 4 it is already there and takes
// the break instead. At either end of the whole text the range is empty.
test('a kill takes a word with the space after it, the rest of a line, or the break at its end', () => {
  const cases = [
    ['alpha beta gamma', 16, 'kill-word-before', 'gamma'],
    ['alpha beta ', 11, 'kill-word-before', 'beta '],
    ['one\ntwo', 5, 'kill-line-before', 't'],
    ['one\ntwo', 4, 'kill-line-before', '\n'],
    ['one\ntwo', 1, 'kill-line-after', 'ne'],
    ['one\ntwo', 3, 'kill-line-after', '\n'],
    ['one', 0, 'kill-line-before', ''],
    ['one', 3, 'kill-line-after', ''],
  ] as const;
  for (const [text, caret, kill, words] of cases) {
    const { start, end } = killRange(text, caret, kill);
    assert.equal(text.slice(start, end), words, `${kill} in ${JSON.stringify(text)} at ${caret}`);
  }
});
