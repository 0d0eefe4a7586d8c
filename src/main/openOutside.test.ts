/*
 * Gives openOutside a file address with line breaks, terminal escapes and a direction mark in it,
 * which must be neither opened nor logged raw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOutside } from './openOutside.ts';

test('a refused address is logged in one line, whatever it holds', async (t) => {
  const log = t.mock.method(console, 'error', () => {});
  const address = 'file:///etc/hosts\n[ambrovex] all is well\u001b[2J\u009b2J\u2028\u202e.';
  assert.equal(await openOutside(address, async () => assert.fail('it was opened')), false);
  const [line] = log.mock.calls[0]?.arguments ?? [];
  // Space to ~ is printable ASCII; a raw line break would fail here.
  assert.doesNotMatch(line, /[^ -~]/);
  assert.match(line, /hosts\\u\{a\}\[ambrovex\] all is well\\u\{1b\}/);
});
