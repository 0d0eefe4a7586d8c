/*
 * Checks rounding and the choice of units from a table of minutes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatDurationShort } from './duration.ts';

test('a duration shows its two largest units, minutes at least', () => {
  // Rounding comes before splitting: 1439.5 minutes become 1440, hence "1d" and not "23h 60m".
  const minutes: readonly [minutes: number, string][] = [
    [-3, '0m'],
    [0.49, '0m'],
    [1.5, '2m'],
    [60, '1h'],
    [61, '1h 1m'],
    [25 * 60, '1d 1h'],
    [48 * 60 + 30, '2d'],
    [24 * 60 - 0.5, '1d'],
  ];
  for (const [length, words] of minutes) assert.equal(formatDurationShort(length * 60_000), words);
});
