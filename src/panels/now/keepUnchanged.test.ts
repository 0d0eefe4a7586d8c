/*
 * Checks that rows with equal content keep their identity, and that the comparison behind this
 * goes by value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keepUnchanged, sameValue } from './keepUnchanged.ts';

test('rows that read the same keep their objects', () => {
  const [a, b] = [
    { id: 'a', tags: ['x'] },
    { id: 'b', tags: [] as string[] },
  ];
  const current = [a, b];
  // Strict equality compares identity here: a deep copy must give back the current array itself.
  assert.equal(keepUnchanged(current, structuredClone(current)), current);
  const next = keepUnchanged(current, [
    { id: 'b', tags: [] },
    { id: 'a', tags: ['y'] },
  ]);
  // Rows are matched by id, so b keeps its object although it moved from second to first.
  assert.equal(next[0], b);
  assert.deepEqual(next[1], { id: 'a', tags: ['y'] });
  assert.deepEqual(keepUnchanged(current, [structuredClone(a)]), [a]);
});

test('values are the same when they hold the same, down to their fields', () => {
  const pairs: readonly (readonly [unknown, unknown, boolean])[] = [
    [Number.NaN, Number.NaN, true],
    [0, -0, true],
    [{ a: [1, { b: null }] }, { a: [1, { b: null }] }, true],
    [{ a: undefined }, {}, false],
    [{ a: undefined }, { b: undefined }, false],
    [{ a: undefined }, { a: null }, false],
    [null, {}, false],
    [[], {}, false],
    [[1], [1, 2], false],
  ];
  for (const [one, other, same] of pairs) {
    assert.equal(sameValue(one, other), same);
    // Tried the other way round too, since the extra field or item may be on either side.
    assert.equal(sameValue(other, one), same);
  }
});
