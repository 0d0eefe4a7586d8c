/*
 * Gives the search for unused names a small product made of strings, and compares its sentences,
 * with their line numbers and order, to those expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { falselyUncalled } from './uncalled.ts';

test('what is exported or offered has a user in the product, or says what it waits for', () => {
  // What stays unreported matters as much: hum and chime say that they wait, loud is used in
  // tower.ts, readsOn and snooze belong to classes with a base from outside, and the first line of
  // ahead.ts speaks for its whole module. The calls in bell.test.ts don't count, nor does the word
  // muted in a comment.
  const sources = new Map([
    [
      'src/core/bell.ts',
      `import { Clock } from './clock.ts';
import { Reader } from 'a-library';

/** Rings. */
export function ring() {}
export const muted = 1;
// Waits for the phone's page.
export const hum = 2;
// Waits for nothing any more.
export class Bell extends Clock {
  readonly loud = true;
  constructor() {}
  /** As muted as it was. */
  async hush(): Promise<void> {}
  // Waits for the phone's page.
  static chime() {}
  #own() {}
}
export class Tape extends Reader {
  readsOn() {}
}
class Alarm extends Error {
  snooze() {}
}`,
    ],
    ['src/core/clock.ts', 'export class Clock {}\n'],
    ['src/core/ahead.ts', '// Waits for the phone.\n\nexport const ahead = 1;'],
    ['src/core/tower.ts', "import { Bell, Tape } from './bell.ts';\nnew Bell().loud;\nthrow new Alarm();"],
    ['src/core/bell.test.ts', 'ring(muted);\nbell.hush();'],
  ]);
  const found = falselyUncalled(sources.keys(), (file) => sources.get(file) ?? '');
  const unused = (place: string, name: string) =>
    `${place} declares ${name}, which nothing in the app uses: delete it, or write "// Waits for …." above it and say what will use it.`;
  // Exports come before members, whatever their lines.
  assert.deepEqual(found, [
    unused('src/core/bell.ts:5', 'ring'),
    unused('src/core/bell.ts:6', 'muted'),
    'src/core/bell.ts:10 says that Bell waits, but the app uses it: take away that line.',
    unused('src/core/bell.ts:14', 'hush'),
  ]);
});
