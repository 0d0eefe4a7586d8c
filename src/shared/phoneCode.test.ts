/*
 * Pins the size, the missing border and the error correction level of the code's modules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { phoneCodeModules } from './phoneCode.ts';

test('a code is the smallest that holds its bytes at level M, without a margin', () => {
  const code = phoneCodeModules('a'.repeat(14));
  assert.deepEqual([code.length, code[0]?.length], [21, 21]);
  assert.equal(phoneCodeModules('a'.repeat(15)).length, 25);
  assert.equal(phoneCodeModules('1'.repeat(15)).length, 25, 'digits are bytes too');
  assert.deepEqual(code[0]?.slice(0, 8), [...Array(7).fill(true), false], 'its corner begins at once');
  // Level M is 00 in the format bits; the standard's mask, which begins with 10, makes that dark,
  // light.
  assert.deepEqual(code[8]?.slice(0, 2), [true, false], 'the level, under the mask that every code has');
});
