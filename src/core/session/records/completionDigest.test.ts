/*
 * Checks completionDigest by comparing digests of pairs of values and by adding up the bytes it
 * reports. Only a changed key order may leave a digest as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { completionDigest } from './completionDigest.ts';

const picture = { type: 'image', mimeType: 'image/png', data: 'iVBORw0KGgo=' };
const words = { type: 'text', text: 'a chart' };

test('only the order of keys makes no difference to a digest', () => {
  assert.equal(completionDigest({ b: 2, a: [1, '1', null] }), completionDigest({ a: [1, '1', null], b: 2 }));
  // Several pairs would run together without the kinds and lengths that are hashed too: ['ab',
  // 'c'] goes in as a2:s2:abs1:c, but ['a', 'bc'] as a2:s1:as2:bc.
  const different: readonly (readonly [unknown, unknown])[] = [
    [
      [1, '1'],
      ['1', 1],
    ],
    [{ a: undefined }, {}],
    [null, 'null'],
    [null, undefined],
    [
      ['ab', 'c'],
      ['a', 'bc'],
    ],
    [[[1], 2], [[1, 2]]],
    [
      { content: [words], isError: false },
      { content: [words], isError: true },
    ],
    [{ content: [words], isError: false }, { content: [words] }],
    [
      [picture, words],
      [words, picture],
    ],
    [[picture], [{ ...picture, mimeType: 'image/jpeg' }]],
    [[picture], [{ ...picture, data: picture.data.slice(0, -1) }]],
  ];
  for (const [left, right] of different) {
    assert.notEqual(completionDigest(left), completionDigest(right), JSON.stringify([left, right]));
  }
});

test('the counter hears the bytes hashed, a character of several bytes with all of them', () => {
  const counted = (value: unknown) => {
    let bytes = 0;
    completionDigest(value, (more) => {
      bytes += more;
    });
    return bytes;
  };
  // Both texts are two characters long and get the prefix s2:, but é takes two bytes in UTF-8, so
  // the counts are 6 and 5.
  assert.equal(counted('aé') - counted('ae'), 1);
  assert(counted(picture) > picture.data.length);
});
