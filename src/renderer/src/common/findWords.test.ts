/*
 * Checks `findWords` through a table of texts, wanted words and expected matches.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findWords } from './findWords.ts';

test('words are found whatever their case, accents and white space, at their own places in the text', () => {
  // "aaaa" holds "aa" twice, not three times, because matches don't overlap. Blank words find
  // nothing.
  const cases: readonly (readonly [text: string, words: string, found: readonly string[]])[] = [
    ['The lantern, the LANTERN.', 'Lantern', ['lantern', 'LANTERN']],
    ['Crème\n  brûlée', ' creme brulee ', ['Crème\n  brûlée']],
    ['a cre\u0300me', 'crème', ['cre\u0300me']],
    ['İstanbul 😀 bul', 'BUL', ['bul', 'bul']],
    ['“quoted” text', '"quoted"', ['“quoted”']],
    ['aaaa', 'aa', ['aa', 'aa']],
    ['anything', '  ', []],
    ['', 'a', []],
  ];
  for (const [text, words, found] of cases) {
    // Slicing the original text by the spans proves the offsets, even where folding changes a
    // character's length.
    assert.deepEqual(
      findWords(text, words).map(([start, end]) => text.slice(start, end)),
      found,
      words,
    );
  }
});
