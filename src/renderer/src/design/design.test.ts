/*
 * Pins down the rules of the kit's key, text and focus helpers with plain values: nothing is
 * rendered, and key presses are bare objects. The tests share no state, so they hold in any order.
 * Several walk a table of cases, each with its input and the expected answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KeyPress } from '../../../shared/keyboard/chords.ts';
import { composerBand } from './core/composerBand.ts';
import { historyKey, isInFence, joinKill } from './core/composerKeys.ts';
import { editedSecret, shownSecret } from './core/secretText.ts';
import { stepOfKey, stepTo } from './focus/rovingFocus.ts';

test('undo and redo are the Z key with Command alone, on every layout', () => {
  const press = (change: Partial<KeyPress>): KeyPress => ({
    key: 'z',
    code: 'KeyZ',
    meta: true,
    ctrl: false,
    alt: false,
    shift: false,
    composing: false,
    repeat: false,
    ...change,
  });
  // A Latin letter counts as typed, so `y` on the KeyZ key is no undo; `я` on that same key still
  // is, going by the key's place.
  const cases = [
    [{}, 'undo'],
    [{ shift: true, key: 'Z' }, 'redo'],
    [{ repeat: true }, 'undo'],
    [{ key: 'я' }, 'undo'],
    [{ key: 'y', code: 'KeyZ' }, undefined],
    [{ ctrl: true }, undefined],
    [{ alt: true }, undefined],
    [{ meta: false }, undefined],
    [{ composing: true }, undefined],
    [{ key: 'y', code: 'KeyY' }, undefined],
  ] as const;
  for (const [change, action] of cases)
    assert.equal(historyKey(press(change)), action, JSON.stringify(change));
});

test('kills that follow straight on join as the text stood', () => {
  // With `false` the kill starts afresh and drops 'old', so the next line joins onto 'gamma'
  // alone.
  const first = joinKill('old', 'gamma', 'kill-word-before', false);
  assert.equal(joinKill(first, 'beta ', 'kill-word-before', true), 'beta gamma');
  assert.equal(joinKill('first', '\n', 'kill-line-after', true), 'first\n');
  assert.equal(joinKill('second', '\n', 'kill-line-before', true), '\nsecond');
});

test('a caret is in a fence from its opening to its closing line', () => {
  const text = 'Run:\n```sh\nnpm test\n```\nthen tell me';
  assert.deepEqual(
    ['Run', 'npm', 'then'].map((word) => isInFence(text, text.indexOf(word))),
    [false, true, false],
  );
});

// Both edges belong to 'near': of 100, it begins at 90 and still holds at exactly 100.
test('a message nears its limit before it passes it', () => {
  assert.deepEqual(
    [0, 89, 90, 100, 101].map((length) => composerBand(length, 100)),
    ['none', 'none', 'near', 'near', 'over'],
  );
});

test('a secret keeps the line breaks that an edit leaves alone', () => {
  const secret = 'one\r\ntwo\n';
  assert.equal(shownSecret(secret).length, secret.length);
  const cases = [
    // What the field holds after the edit, where the caret then is, and the secret.
    ['one••two•!', 10, 'one\r\ntwo\n!'],
    ['xone••two•', 1, 'xone\r\ntwo\n'],
    ['on••two•', 2, 'on\r\ntwo\n'],
    ['one•two•', 4, 'one\rtwo\n'],
    ['one••', 5, 'one\r\n'],
    ['new', 3, 'new'],
    ['', 0, ''],
  ] as const;
  // For 'one•two•' with the caret at 4, four characters behind it are kept, so `end` is 9 - 4 = 5
  // and `start` runs to 4: only the `\n` at index 4 goes, and the `\r` stays.
  for (const [text, caret, edited] of cases) assert.equal(editedSecret(secret, text, caret), edited, text);
});

test('the focus moves round a row, and the other way where the row runs from right to left', () => {
  const key = (name: string) => ({ key: name, altKey: false, ctrlKey: false, metaKey: false });
  assert.equal(stepOfKey(key('ArrowRight')), 'next');
  assert.equal(stepOfKey(key('ArrowRight'), true), 'previous');
  assert.equal(stepOfKey(key('ArrowDown'), true), 'next');
  assert.equal(stepOfKey({ ...key('ArrowDown'), altKey: true }), undefined);
  const cases = [
    ['next', 3, 4, 0],
    ['previous', 0, 4, 3],
    ['next', -1, 4, 0],
    ['previous', -1, 4, 3],
    ['last', 0, 4, 3],
    ['first', 2, 4, 0],
    ['next', -1, 0, -1],
  ] as const;
  // Wrapping adds `count` before the remainder, so 'previous' from 0 of 4 gives (0 - 1 + 4) % 4 =
  // 3. An empty row answers -1.
  for (const [step, place, count, reached] of cases) assert.equal(stepTo(step, place, count), reached);
});
