/*
 * Checks the strict pattern of served names through the parsers, then how cardDataNames collects
 * such names from a body.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cardDataNames,
  parseCardDataFileName,
  parseCardMediaFileName,
  parseCardPictureFileName,
} from './servedFiles.ts';

const DIGITS = '0'.repeat(32);

test('a served name tells its task and its kind, and any other name is none', () => {
  assert.deepEqual(parseCardPictureFileName(`t1-${DIGITS}.png`), {
    taskId: 't1',
    fileName: `t1-${DIGITS}.png`,
    kind: 'png',
    contentType: 'image/png',
  });
  // A task id may hold hyphens itself; the 32 digits before the ending fix where it stops.
  assert.equal(parseCardMediaFileName(`a-b-${DIGITS}.mp4`)?.taskId, 'a-b');
  // "constructor" fits the pattern and fails only because the kinds are looked up as own
  // properties.
  for (const name of [
    `t1-${DIGITS}.gif`,
    `t1-${DIGITS}.PNG`,
    `t1-${DIGITS}.constructor`,
    `t1-${DIGITS.slice(1)}.png`,
    `../t1-${DIGITS}.png`,
    `a/b-${DIGITS}.png`,
    `-${DIGITS}.png`,
    `t1-${DIGITS}.png\n`,
  ]) {
    assert.equal(parseCardPictureFileName(name), undefined, name);
  }
});

test('a body names its data files once each, in order', () => {
  const [first, second] = [`b-${DIGITS}.json`, `a-${DIGITS}.json`];
  assert.ok(parseCardDataFileName(first));
  const body = `<i data-src="app-frame://data/${first}"></i><style>a{b:url(app-frame://data/${second})}</style>
    app-frame://data/../x.json app-frame://data/${first} app-frame://images/a-${DIGITS}.png`;
  // The repeated name is dropped, "../x.json" fails the name pattern, and the picture has another
  // host.
  assert.deepEqual(cardDataNames(body), [first, second]);
});
