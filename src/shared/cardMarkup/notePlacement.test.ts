/*
 * Checks where a note lands among drawn parts, first with notePartIn alone and then with
 * noteTarget, which builds on it. Both tests share four parts, two of them under the key "row", so
 * that place has to tell those apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notePartIn, noteTarget } from './notePlacement.ts';

const parts = [
  { start: 0, key: 'intro' },
  { start: 40, key: 'row' },
  { start: 60, key: 'row' },
  { start: 90, key: 'end' },
];
const note = { start: 0, key: 'intro', kind: 'paragraph', excerpt: 'x' };

test('a note follows its part, and one of several like parts it keeps to by place', () => {
  for (const [what, placed, expected] of [
    ['moved, the only one', { start: 7, key: 'intro' }, 0],
    ['repeated, at its place', { start: 60, key: 'row' }, 60],
    ['repeated, at no part’s place', { start: 50, key: 'row' }, undefined],
    ['gone', { start: 0, key: 'gone' }, undefined],
    ['its range’s end gone', { start: 0, key: 'intro', endKey: 'gone' }, undefined],
  ] as const) {
    assert.equal(notePartIn(parts, placed), expected, what);
  }
  // Written place 55 maps to 60 and picks the second "row"; unmapped, it would start neither and
  // give undefined.
  assert.equal(
    notePartIn(parts, { start: 55, key: 'row' }, (at) => at + 5),
    60,
  );
});

test('a target takes the places of the body as it is drawn', () => {
  assert.deepEqual(noteTarget(parts, note), { start: 0, kind: 'paragraph', excerpt: 'x' });
  // Start 35 maps to 40, the first "row". endPart 80 maps to 85, where nothing starts, but "end"
  // occurs once, so its own start 90 is taken.
  const range = { ...note, start: 35, key: 'row', endKey: 'end', span: { from: 1, to: 4, endPart: 80 } };
  assert.deepEqual(
    noteTarget(parts, range, (at) => at + 5),
    {
      start: 40,
      kind: 'paragraph',
      excerpt: 'x',
      span: { from: 1, to: 4, endPart: 90 },
    },
  );
});
