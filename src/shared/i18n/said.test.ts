/*
 * Follows a fact from being saved with its English, as a line or as a marked element of a card
 * body, to being worded again in the reader's language. Facts that can't be worded must fall back
 * to what was saved, and positions in a body must still point at the same place after its runs
 * change length. The tests switch the current language, which is shared state, and need the
 * translations loaded first.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { inLanguage, setCurrentLanguage } from './language.ts';
import { mergeContinues } from './messages.ts';
import {
  englishOf,
  type Said,
  said,
  saidLine,
  saidList,
  saidMark,
  saidSchema,
  wordedLine,
  wordSaid,
  wordSaidBody,
} from './said.ts';
import { loadLanguage } from './speakLanguage.ts';

// Messages read English until their translation is learned, so the tests below must wait for
// these.
await Promise.all(['de', 'ja', 'en-XA'].map(loadLanguage));

afterEach(() => setCurrentLanguage('en'));

test('a line saved in one language reads in the language of whoever looks at it', () => {
  setCurrentLanguage('de');
  // The current language is German, yet `text` is English, because `saidLine` words the fact in
  // the source language.
  const line = saidLine(said('mergedChangeOn', { change: '#23', place: 'GitHub' }));
  assert.deepEqual(line, {
    text: 'Merged #23 on GitHub',
    said: { m: 'mergedChangeOn', a: { change: '#23', place: 'GitHub' } },
  });
  assert.equal(wordedLine(line), '#23 auf GitHub gemergt');
  setCurrentLanguage('ja');
  assert.equal(wordedLine(line), 'GitHubで#23をマージしました');
});

test('a fill can be a number, a time, another fact or a list of messages', () => {
  const evening = new Date(2026, 9, 5, 18, 5).getTime();
  const worded = (change: Said | number | { time: number }) =>
    wordSaid(said('mergedChangeOn', { change, place: 'GitHub' }));
  const list = saidList(['mergeContinues', 'mergeContinues']);
  // A number in a text fill goes in as it is, without the grouping that `formatNumber` would give.
  assert.equal(worded(1234), 'Merged 1234 on GitHub');
  assert.equal(worded({ time: evening }), 'Merged 6:05 PM on GitHub');
  assert.equal(worded(said('mergeContinues')), 'Merged The merge goes on on GitHub');
  // The list is saved as message names under the keys 0 and 1, and `formatList` joins their words
  // when it is shown.
  assert.equal(worded(list), 'Merged The merge goes on and The merge goes on on GitHub');
  setCurrentLanguage('de');
  assert.equal(worded({ time: evening }), '18:05 auf GitHub gemergt');
  assert.match(worded(list) ?? '', /^Der Merge geht weiter und Der Merge geht weiter auf/);
});

test('a fact that this build can’t word shows the English saved beside it', () => {
  // One fill that can't be worded fails the whole fact, however deep it lies. "toString" is only
  // inherited by the catalog object, so it is no message. Lists need entries, numbered from 0
  // without gaps, and a counted message needs its count as a number, not as "1,234".
  const facts: readonly Said[] = [
    { m: 'gone' },
    { m: 'toString' },
    { m: 'mergedChangeOn', a: { change: '#23' } },
    { m: 'mergedChangeOn', a: { change: '#23', place: { m: 'gone' } } },
    { m: 'mergedChangeOn', a: { change: '#23', place: { m: '+', a: {} } } },
    { m: 'mergedChangeOn', a: { change: '#23', place: { m: '+', a: { 0: 'mergeContinues', 1: 'gone' } } } },
    { m: 'mergedChangeOn', a: { change: '#23', place: { m: '+', a: { 1: 'mergeContinues' } } } },
    { m: 'devicesCarryStayed', a: { count: '1,234', from: 'Attic' } },
  ];
  for (const fact of facts) {
    assert.equal(wordedLine({ text: 'Old words', said: fact }), 'Old words', JSON.stringify(fact));
    // The English can't be made up for such a fact, so `saidLine` and `saidMark` throw as well and
    // never save it.
    assert.throws(() => englishOf(fact), TypeError);
  }
});

test('a card body is worded run by run, and positions follow their place', () => {
  // The fill holds characters that must be escaped both in the attribute's JSON and in the
  // element's text.
  const link = saidMark(
    said('mergedChangeOn', { change: '<b>"&', place: 'a' }),
    'a',
    'href="https://a.example"',
  );
  const saved = `<h1>Hi</h1>${saidMark(said('mergeContinues'))}<p>Kept</p>${link}<p>End</p>`;
  for (const language of ['en-XA', 'ja', 'en']) {
    const { body, at } = inLanguage(language, () => wordSaidBody(saved));
    assert.ok(body.includes(`>${inLanguage(language, mergeContinues)}</span><p>Kept</p>`), body);
    assert.ok(body.endsWith('</a><p>End</p>'));
    assert.equal(at(0), 0);
    assert.equal(at(saved.indexOf('<span')), body.indexOf('<span'));
    assert.equal(at(saved.indexOf('<p>Kept')), body.indexOf('<p>Kept'));
    // This position lies behind both runs, so it moves by the sum of their changes in length. If
    // the first grew by 4 characters and the second by 6, it would move by 10.
    assert.equal(at(saved.indexOf('<p>End')), body.indexOf('<p>End'));
  }
  // In English each run gets the words it was saved with, so the body comes back character for
  // character.
  assert.equal(wordSaidBody(saved).body, saved);
});

test('marks are found as a browser finds them', () => {
  const fact = '{&quot;m&quot;:&quot;mergeContinues&quot;}';
  const worded = inLanguage('de', mergeContinues);
  // An empty second entry means that the body must stay as saved. The first two cases cover a ">"
  // within quotes, a tag in capitals, a nested element of the same name and a second attribute
  // name for marks. The others hold facts that can't be read or worded, marks inside comments,
  // scripts or quoted values, and elements or tags that never end.
  const cases: readonly (readonly [string, string])[] = [
    [
      `<SPAN title='>' data-amx-said="${fact}" hidden>Old</SPAN >`,
      `<SPAN title='>' data-amx-said="${fact}" hidden>${worded}</SPAN >`,
    ],
    [
      `<i data-zw-said='{"m":"mergeContinues"}'><i>Old</i> words</i>!`,
      `<i data-zw-said='{"m":"mergeContinues"}'>${worded}</i>!`,
    ],
    [`<p data-amx-said="{&quot;m&quot;:&quot;gone&quot;}">Old</p>`, ''],
    ['<p data-amx-said="Old">Old</p>', ''],
    ['<p data-amx-said="{}">Old</p>', ''],
    [
      `<p data-amx-said="${'{&quot;m&quot;:&quot;x&quot;,&quot;a&quot;:{&quot;b&quot;:'.repeat(20_000)}">Old</p>`,
      '',
    ],
    [`<!-- <p data-amx-said="${fact}">Old</p> -->`, ''],
    [`<script>"<p data-amx-said='${fact}'>Old</p>"</script>`, ''],
    [`<p title="<p data-amx-said='${fact}'>Old</p>">`, ''],
    [`<p data-amx-said="${fact}">Old`, ''],
    [`<p data-amx-said="${fact}`, ''],
  ];
  setCurrentLanguage('de');
  for (const [saved, expected] of cases) assert.equal(wordSaidBody(saved).body, expected || saved);
});

test('a body made to be slow takes no longer than its length', () => {
  const started = process.cpuUsage();
  // Each piece opens something that never closes. The scan has to give up at the first one, since
  // trying again from each "<" would take time that grows with the square of the length.
  for (const piece of ['<a ', '<a="', '<!--', '<script>', "<a b='c' ", '<a  /  ']) {
    // The attribute's name in front gets the body past the early return in `markedRuns`, which
    // would otherwise skip the scan.
    wordSaidBody(`data-amx-said${piece.repeat(30_000)}`);
  }
  // On a busy computer the clock tells of the others.
  assert.ok(process.cpuUsage(started).user < 5_000_000);
});

test('saved and received facts are checked', () => {
  const fact = { m: 'mergedChangeOn', a: { change: { time: 5 }, place: { m: 'mergeContinues' } } };
  assert.deepEqual(saidSchema.parse(fact), fact);
  // The time 1e300 lies beyond what a `Date` can hold. The schema checks only the shape: an
  // unknown message name passes here and is dealt with at wording.
  for (const broken of [{}, { m: '' }, { m: 'a', a: { b: true } }, { m: 'a', a: { b: { time: 1e300 } } }]) {
    assert.equal(saidSchema.safeParse(broken).success, false, JSON.stringify(broken));
  }
});
