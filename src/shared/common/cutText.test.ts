/*
 * Checks cuts that land inside a surrogate pair.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cutText, excerpt } from './cutText.ts';

test('a cut never leaves half a character and never passes its limit', () => {
  assert.equal(cutText('ab🙂cd', 3), 'ab');
  assert.equal(cutText('ab🙂cd', 4), 'ab🙂');
  assert.equal(cutText('abc', 3), 'abc');
  assert.equal(cutText('abc', 0), '');
  // Cutting to 8 leaves "one two " with its space, which is trimmed before the mark is added.
  assert.equal(excerpt('one two three', 9), 'one two…');
  assert.equal(excerpt('one two', 7), 'one two');
  assert.equal(excerpt('ab🙂🙂', 4), 'ab…');
});
