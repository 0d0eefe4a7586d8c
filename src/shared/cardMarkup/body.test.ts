/*
 * Pins how the card markup helpers read and rewrite a body as plain strings, and which pictures
 * and answers they pick out. The tests share no state, so each can run alone. The two map tests
 * both build their input with `fillMapPart`, so a change to its output can fail the test of
 * `withoutLargeMaps` too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bodyShape } from './bodyShape.ts';
import { fillMapPart, withoutLargeMaps } from './mapPart.ts';
import { splitSettleFacts } from './settleFacts.ts';
import { viewablePictures } from './viewablePictures.ts';
import { cardWrittenText } from './writtenText.ts';

// A stray `</figure>` must not push the figure count below zero: at -1 the script after it would
// seem to be inside a figure, and the body would not be playable. `<scripted>` and `<styles>` only
// begin like the tags that count.
test('a body is playable when it runs something outside its figures', () => {
  for (const [body, styled, playable] of [
    ['<p>a</p>', false, false],
    ['<figure><script></script></figure>', false, false],
    ['<figure><script></script></figure><script></script>', false, true],
    ['</figure><script></script>', false, true],
    ['</canvas><style></style>', true, false],
    ['<CANVAS></CANVAS><style></style>', false, true],
    ['<scripted><styles>', false, false],
  ] as const) {
    assert.deepEqual(bodyShape(body), { styled, playable }, body);
  }
});

// Both blocks carry `data-facts` under different class prefixes, and only the later one is cut.
// `at` is an offset into the body as it was before the cut. An unclosed block, or one without the
// attribute, gives undefined.
test('the last block of facts is cut out of a settle card', () => {
  const facts = (name: string) => `<div class="${name}" data-facts><p>1</p></div>`;
  const body = `<p>a</p>${facts('amx-facts')}<p>b</p>${facts('zw-facts')}<p>c</p>`;
  const split = splitSettleFacts(body);
  assert.equal(split?.facts, facts('zw-facts'));
  assert.equal(split.body, `<p>a</p>${facts('amx-facts')}<p>b</p><p>c</p>`);
  assert.equal(body.slice(split.at, split.at + split.facts.length), split.facts);
  assert.equal(splitSettleFacts('<div class="amx-facts" data-facts>'), undefined);
  assert.equal(splitSettleFacts('<div class="amx-facts">a</div>'), undefined);
});

// Two pieces after the split mean one closing tag, the block's own. The one in the data must be
// written in a form that `JSON.parse` turns back into the same text.
test('the map part takes data that cannot end its own block', () => {
  const part = '<div><script type="application/json" data-map>old</script><svg></svg></div>';
  const filled = fillMapPart(part, '{"a":"</script><b>"}', false);
  assert.equal(filled.split('</script>').length, 2);
  assert.deepEqual(JSON.parse(filled.split('data-map>')[1]?.split('</script>')[0] ?? ''), {
    a: '</script><b>',
  });
  assert.match(
    fillMapPart(part, 'eJw=', true),
    /<script type="application\/json" data-map data-packed>\neJw=\n<\/script>/,
  );
  assert.throws(() => fillMapPart('<div></div>', '{}', false), {
    message: 'The map part has no data block to fill.',
  });
});

// The packed data is only four characters long, so being packed is enough to have it left out,
// whatever its size.
test('an agent reads a small map, and is spared a large or packed one', () => {
  const part = '<p>a</p><script type="application/json" data-map>{}</script><p>b</p>';
  const small = fillMapPart(part, '{"maps":{}}', false);
  assert.equal(withoutLargeMaps(small), small);
  for (const large of [fillMapPart(part, 'x'.repeat(9_000), false), fillMapPart(part, 'eJw=', true)]) {
    assert.match(
      withoutLargeMaps(large),
      /^<p>a<\/p><script [^>]*>\[\d+ characters of map data are left out\]<\/script><p>b<\/p>$/,
    );
  }
});

test('the viewer pages through the pictures it can show', () => {
  const pictures = [
    { src: 'https://a.example/x.png' },
    { src: 'data:image/svg+xml,x', drawing: true },
    { src: 'app-frame://images/a' },
  ];
  // The https picture is dropped, so the one pressed at 2 moves to 1, and to 0 once drawings are
  // left out too. A drawing with `asked` stays even then.
  assert.equal(viewablePictures(2, pictures)?.index, 1);
  assert.deepEqual(viewablePictures(2, pictures, false), { index: 0, pictures: [pictures[2]] });
  for (const pressed of [0, 3]) assert.equal(viewablePictures(pressed, pictures), undefined);
  assert.equal(viewablePictures(1, pictures, false), undefined);
  assert.equal(
    viewablePictures(0, [{ src: 'data:image/svg+xml,x', drawing: true, asked: true }], false)?.index,
    0,
  );
});

// `speed` matches no question and `pick` is a radio, so neither counts, while `written` counts
// without a question.
test('only what the captain typed counts as written', () => {
  const question = { options: [], defaultBasis: 'none' as const, required: false, gaps: [], complete: true };
  const questions = [
    { ...question, name: 'why', kind: 'text', control: 'textarea' },
    { ...question, name: 'pick', kind: 'choice', control: 'radio' },
  ];
  assert.equal(
    cardWrittenText(questions, [
      { name: 'pick', values: ['Yes'], changed: true },
      { name: 'speed', values: ['3'], changed: true },
      { name: 'why', values: ['Because. '], changed: true },
      { name: 'anything_else', values: [], changed: true, written: 'Keep it short' },
    ]),
    'Because.\nKeep it short',
  );
});
