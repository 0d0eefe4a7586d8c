/*
 * Checks how two versions of a card are compared and how the places that changed are found again
 * later. `cardChanges` counts the body parts that came and went, `revisionLinks` turns the same
 * kind of difference into labelled targets, and `resolveRevisionTargets` follows such targets into
 * later versions. The cards are built by `version` from short HTML bodies, and expected positions
 * are character offsets taken with `indexOf` from the very body under test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cardChanges } from './cardChanges.ts';
import type { ReadVersion } from './cardVersion.ts';
import { resolveRevisionTargets, revisionLinks } from './revisionLinks.ts';

/**
 * Title and button stay the same unless `fields` replaces them, so a difference comes from the
 * body alone.
 */
function version(body: string, fields: Partial<ReadVersion> = {}): ReadVersion {
  return { title: 'Pick one', body, actions: [{ id: 'pick', label: 'Pick' }], ...fields };
}

const copy = (digit: string, kind = 'png') => `t1-${digit.repeat(32)}.${kind}`;
/**
 * The id equals the file name from `copy` without its ending, which ties a picture to its image in
 * the body. Without `sha` the digest is left out altogether.
 */
const picture = (digit: string, sha?: string) => ({
  id: `t1-${digit.repeat(32)}`,
  ...(sha !== undefined && { sha256: sha.repeat(64) }),
  alt: '',
  width: 1,
  height: 1,
});
const figure = (digit: string, caption = 'The shop') =>
  `<figure><img src="app-frame://images/${copy(digit)}"><figcaption>${caption}</figcaption></figure>`;

test('what changed is counted in parts, and marked where each new part starts', () => {
  const seen = '<p>One</p><ul><li>a</li><li>b<ul><li>deep</li></ul></li></ul>';
  const shown = '<p>One</p><ul><li>a</li><li>b<ul><li>deeper</li></ul></li></ul><p>Two</p>';
  // "deep" became "deeper", one part out and one in, and "Two" is new: 2 added, 1 removed. The
  // item "b" around the nested list does not count as changed.
  assert.deepEqual(cardChanges(version(seen), version(shown), 7), {
    at: 7,
    added: 2,
    removed: 1,
    rewritten: false,
    marks: [shown.indexOf('<li>deeper'), shown.indexOf('<p>Two')],
  });
  // A new title or a new order is still a change, so the answer is an object with zero counts and
  // not undefined.
  const none = { at: 7, added: 0, removed: 0, rewritten: false, marks: [] };
  assert.deepEqual(cardChanges(version(seen), version(seen, { title: 'Pick two' }), 7), none);
  assert.deepEqual(cardChanges(version('<p>a</p><p>b</p>'), version('<p>b</p><p>a</p>'), 7), none);
  assert.equal(cardChanges(version('<p>a</p>'), version('<p>b</p>'), 7)?.rewritten, true);
});

test('only what the captain reads is a change', () => {
  const demo = (digit: string) =>
    `<figure data-amx-demo="app-frame://media/${copy(digit, 'mp4')}"><script>${digit}</script>a</figure>`;
  // In the third pair one picture lacks a digest, so no digest is used and the two copies pass as
  // the same. The demo figures differ in media name and script, yet both show "a".
  const same: readonly (readonly [ReadVersion, ReadVersion])[] = [
    [version(figure('1')), version(figure('2'))],
    [
      version(figure('1'), { pictures: [picture('1', 'a')] }),
      version(figure('2'), { pictures: [picture('2', 'a')] }),
    ],
    [
      version(figure('1'), { pictures: [picture('1')] }),
      version(figure('2'), { pictures: [picture('2', 'a')] }),
    ],
    [version(demo('1')), version(demo('2'))],
  ];
  for (const [seen, shown] of same) assert.equal(cardChanges(seen, shown, 7), undefined, shown.body);
  // A script that stands outside a demo figure does count by its text.
  const other: readonly (readonly [ReadVersion, ReadVersion])[] = [
    [version(figure('1')), version(figure('1', 'The till'))],
    [
      version(figure('1'), { pictures: [picture('1', 'a')] }),
      version(figure('2'), { pictures: [picture('2', 'b')] }),
    ],
    [version('<table><tr><td>1</table>'), version('<table><tr><td>2</table>')],
    [version('plain <b>words</b>'), version('plain <b>text</b>')],
    [version('<script>let a = 1</script>'), version('<script>let a = 2</script>')],
  ];
  for (const [seen, shown] of other) {
    // The empty object turns a missing result into a failed comparison that names the body,
    // instead of an error while destructuring.
    const { added, removed } = cardChanges(seen, shown, 7) ?? {};
    assert.deepEqual([added, removed], [1, 1], shown.body);
  }
});

test('a revision leads to its changed areas in order, each by its heading', () => {
  const body =
    '<p>Intro</p><h2>Sign-in</h2><p>Old</p><h2>Checks</h2><p>a</p><h2>Checks</h2><p>b</p><p>Gone</p>';
  const older = version(body);
  // The third case changes a paragraph before any heading, hence "Change 1", and one under each
  // "Checks", which are numbered because the heading occurs twice. A pure removal gives no target
  // but still counts 1. The wholly new body drops all 8 old parts, while 513 extra paragraphs fold
  // into one link with none removed.
  const cases: readonly (readonly [ReadVersion, readonly string[], number])[] = [
    [version(body.replace('Old', 'New')), ['Sign-in'], 1],
    [version(body.replace('<p>Gone</p>', '')), [], 1],
    [
      version(body.replace('Intro', 'Hello').replace('>a<', '>c<').replace('>b<', '>d<')),
      ['Change 1', 'Checks 1', 'Checks 2'],
      3,
    ],
    [
      version(body.replace('Sign-in', 'Sign in'), { title: 'Pick two', actions: [] }),
      ['Title', 'Sign in', 'Buttons'],
      1,
    ],
    [version('<p>Everything new</p>'), ['Whole card'], 8],
    [version(`${body}<canvas></canvas>`), ['Preview updated'], 0],
    [version(body + '<p>more</p>'.repeat(513)), ['Whole card'], 0],
  ];
  for (const [newer, labels, removed] of cases) {
    const links = revisionLinks(older, newer);
    assert.deepEqual(
      links?.targets.map(({ label }) => label),
      labels,
    );
    assert.equal(links?.removed, removed, labels.join());
  }
  assert.equal(revisionLinks(older, older), undefined);
});

test('a target is found again by its part, else by its heading, and is never guessed', () => {
  const body = (heading: string, words: string) => `<p>a</p><h2>${heading}</h2><p>${words}</p>`;
  const first = version(body('Checks', 'One'));
  const { targets } = revisionLinks(version(body('Checks', 'None')), first) ?? assert.fail();
  // Follows the single target from `first` through the later versions in turn and answers its
  // offset in the last, or undefined once it is lost.
  const place = (...later: readonly string[]) =>
    resolveRevisionTargets(targets, [first, ...later.map((each) => version(each))])[0]?.start;
  const wrapped = `<h1>New</h1><div>${body('Checks', 'One')}</div>`;
  assert.equal(place(wrapped), wrapped.indexOf('<p>One'));
  const again = body('Checks', 'Two');
  // The paragraph's words are different now, so the target falls back to the start of its heading.
  assert.equal(place(again), again.indexOf('<h2>'));
  assert.equal(place(body('Tests', 'Two')), undefined);
  // Two headings with the same words leave no single match.
  assert.equal(place(`${again}<h2>Checks</h2>`), undefined);
  const named = (heading: string) => again.replace('<h2>Checks', `<h2 id="checks">${heading}`);
  // The middle version links the words "Checks" to the id, and the id then carries the target to
  // the renamed heading. With the id on two headings, as below, the target is lost.
  assert.equal(place(named('Checks'), named('Tests')), again.indexOf('<h2>'));
  assert.equal(place(named('Checks'), `${named('Tests')}<h2 id="checks">Tests</h2>`), undefined);
  // A title target has no offset in the body and comes back as it was.
  assert.deepEqual(resolveRevisionTargets([{ label: 'Title', region: 'title' }], [first, first]), [
    { label: 'Title', region: 'title' },
  ]);
});
