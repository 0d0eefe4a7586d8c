/*
 * Checks how a recorded press becomes a binding, and what judgeKey reports of a binding before it
 * is saved. The judging runs on the vim preset with the ctrl key system.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KeyPress } from '../../../../shared/keyboard/chords.ts';
import { presetKeymap } from '../../../../shared/records/keymap.ts';
import { bindingOfPress, judgeKey } from './recordedKey.ts';

/**
 * A press with nothing held; what is given in held comes last and so overrides the defaults.
 */
function press(key: string, held: Partial<KeyPress> = {}): KeyPress {
  const free = { meta: false, ctrl: false, alt: false, shift: false, composing: false, repeat: false };
  return { key, code: '', ...free, ...held };
}

// Plain Q gets the not-typing condition, since it has neither ctrl nor meta and is no function
// key. Ctrl+U and F7 each escape that condition by one of these.
test('a key that types works only when nobody types, and Shift alone is no key yet', () => {
  assert.deepEqual(bindingOfPress(press('q'), 'settings.usage'), { key: 'q', when: 'not-typing' });
  assert.deepEqual(bindingOfPress(press('u', { ctrl: true }), 'settings.usage'), { key: 'u', ctrl: true });
  assert.deepEqual(bindingOfPress(press('F7'), 'settings.usage'), { key: 'F7' });
  assert.equal(bindingOfPress(press('Shift', { shift: true }), 'settings.usage'), undefined);
});

test('a choice says whose key it takes, and what it can not take', () => {
  const vim = presetKeymap('vim');
  // Unless beside is true, the choice replaces the keys that the command has.
  const judge = (binding: Parameters<typeof judgeKey>[0]['binding'], beside = false, saved = vim) =>
    judgeKey({ command: 'settings.open', binding, beside }, saved, 'ctrl');
  assert.deepEqual(judge({ key: 'k', ctrl: true }).takenFrom, ['commands.search']);
  assert.equal(judge({ key: ',', ctrl: true }).isSame, true);
  assert.match(judge({ key: 'c', ctrl: true }).refusal ?? '', /copies/);
  const own = judge({ key: 'F7' }, true);
  assert.deepEqual([own.refusal, own.takenFrom, own.isSame], [undefined, [], false]);
  assert.equal(own.keymap.keys['settings.open']?.length, 3, 'beside the two that it had');
  // Judged against the keymap that the step before returned, where F7 is already a key of
  // settings.open, so choosing it for settings.usage is refused.
  const taken = judgeKey(
    { command: 'settings.usage', binding: { key: 'F7' }, beside: false },
    own.keymap,
    'ctrl',
  );
  assert.match(taken.refusal ?? '', /already the key of “Open Settings”/);
});
