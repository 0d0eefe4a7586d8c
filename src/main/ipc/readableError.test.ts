/*
 * Checks which sentence a person reads for each kind of failed request. One table pairs a channel
 * and an error with the expected words, and a single loop runs readableError over it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { z } from 'zod';
import { readableError } from './readableError.ts';

test("a refusal is whoever's sentence, and never a program's words", () => {
  const again = 'Ambrovex could not do that. Please try again.';
  const diskFull = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  // Three outcomes are covered: the error's own sentence once prefixes are stripped, the plain
  // words for a full disk, and a fallback chosen by channel. "Error: TypeError: This card has
  // closed." loses two class names in turn, whereas "Rejected amx:cards:act: malformed request"
  // loses its prefix and then still counts as unreadable.
  const cases: readonly (readonly [channel: string, error: unknown, words: string])[] = [
    ['amx:cards:act', new Error('This card has closed.'), 'This card has closed.'],
    ['amx:cards:act', new Error('Error: TypeError: This card has closed.'), 'This card has closed.'],
    [
      'amx:cards:act',
      new Error('Rejected amx:cards:act: text is longer than 9 characters'),
      'text is longer than 9 characters',
    ],
    ['amx:cards:act', new Error('Rejected amx:cards:act: malformed request'), again],
    ['amx:cards:act', new Error('Only a window may ask amx:cards:act'), again],
    ['amx:cards:act', new Error('[object Object]'), again],
    ['amx:cards:act', new TypeError('x is undefined'), again],
    ['amx:cards:act', z.string().safeParse(1).error, again],
    ['amx:cards:act', 'gone', 'gone'],
    ['amx:cards:act', diskFull, 'This computer has no room left - free some, then try again.'],
    ['amx:accounts:sign-in', new Error(''), 'Could not sign in to this account. Please try again.'],
    ['amx:accounts:sign-in', new Error('The code is wrong.'), 'The code is wrong.'],
    ['amx:integrations:sign-in', new Error('Error: '), 'Could not sign in. Please try again.'],
  ];
  for (const [channel, error, words] of cases) assert.equal(readableError(channel, error), words);
});
