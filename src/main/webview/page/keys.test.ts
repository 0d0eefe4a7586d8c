/*
 * Runs `pressIsTaken` over a table in which each row gives a press, a chord and the expected
 * answer. Rows name just the fields that matter to them, and the test fills in the rest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type KeyChord, type KeyPress, pressIsTaken } from './keys.ts';

const ctrlK: KeyChord = { key: 'k', ctrl: true };
/**
 * `л` sorts after `~`, so `KeyK` supplies the letter `k`. `+` is typed with Shift on `Equal` and
 * matches a chord without Shift, because Shift merely chooses the character; a chord that holds
 * Shift still needs it, as the `]` row shows.
 */
const cases: readonly (readonly [press: Partial<KeyPress>, chord: KeyChord, taken: boolean])[] = [
  [{ key: 'k', code: 'KeyK', ctrl: true }, ctrlK, true],
  [{ key: 'K', code: 'KeyK', ctrl: true }, ctrlK, true],
  [{ key: 'K', code: 'KeyK', ctrl: true, shift: true }, ctrlK, false],
  [{ key: 'k', code: 'KeyK', ctrl: true, alt: true }, ctrlK, false],
  [{ key: 'k', code: 'KeyK' }, ctrlK, false],
  [{ key: 'л', code: 'KeyK', ctrl: true }, ctrlK, true],
  [{ key: '≈', code: 'KeyX', alt: true }, { key: 'x', alt: true }, true],
  [{ key: 'k', code: 'KeyK', ctrl: true, composing: true }, ctrlK, false],
  [{ key: 'k', code: 'KeyK', ctrl: true, repeat: true }, ctrlK, true],
  [{ key: '+', code: 'Equal', ctrl: true, shift: true }, { key: '+', ctrl: true }, true],
  [{ key: ']', code: 'BracketRight', ctrl: true }, { key: ']', ctrl: true, shift: true }, false],
  [{ key: 'F6', code: 'F6', shift: true }, { key: 'F6' }, false],
  [{ key: 'ArrowUp', code: 'ArrowUp' }, { key: 'ArrowUp' }, true],
];

test('a press is taken when it is the chord on this keyboard', () => {
  const bare = { meta: false, ctrl: false, alt: false, shift: false, repeat: false, composing: false };
  for (const [press, chord, taken] of cases) {
    // The row is spread last, so its fields win over the defaults.
    const full = { key: '', code: '', ...bare, ...press };
    // No row presses Ctrl+Z, so the first chord never matches and the answer depends on the
    // second.
    assert.equal(
      pressIsTaken(full, [{ key: 'z', ctrl: true }, chord]),
      taken,
      JSON.stringify([press, chord]),
    );
  }
});
