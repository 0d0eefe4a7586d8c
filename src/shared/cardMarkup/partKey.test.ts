/*
 * Checks which differences in markup change the key that keyOf gives and which leave it alone. The
 * helper parses a fragment and joins the keys of its top-level nodes, so most cases compare two
 * ways of writing instead of spelling a key out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseHtml } from '../common/html.ts';
import { keyOf } from './partKey.ts';

function key(html: string, scriptsCount?: boolean): string {
  return parseHtml(html)
    .map((node) => keyOf(node, scriptsCount))
    .join('|');
}

/**
 * The digit fills both served names, so two digits stand for two copies of the same files; the key
 * keeps only "recording" and "picture" in their place.
 */
const picture = (digit: string, caption: string) =>
  `<figure data-amx-demo="app-frame://media/t1-${digit.repeat(32)}.mp4"><img alt="A" src="app-frame://images/t1-${digit.repeat(32)}.png"><figcaption>${caption}</figcaption></figure>`;

test('a key holds what a reader sees, not how it is written', () => {
  assert.equal(key('<p class="a" id="b">One  <b>two</b></p>'), '<p class="a" id="b"> One <b> two </b> </p>');
  assert.equal(
    key('<P id=b  class="a">\n One <b>two</b><!-- x --></P>'),
    key('<p class="a" id="b">One <b>two</b></p>'),
  );
  assert.equal(key(picture('0', 'Start')), key(picture('a', 'Start')));
  assert.notEqual(key(picture('0', 'Start')), key(picture('0', 'End')));
});

test('scripts and what the home adds change no part the captain reads', () => {
  const read = key('<section><p>Words</p></section>');
  assert.equal(key('<section><p>Words</p><script>a()</script></section>'), read);
  assert.equal(key('<section><p>Words</p><p data-amx-provenance>Learned from you</p></section>'), read);
  assert.notEqual(key('<section><p>Words</p><script>a()</script></section>', true), read);
  // With scripts counted, the children of an element that has no words directly in it are sorted,
  // so their order drops out.
  assert.equal(key('<div><i>b</i><i>a</i></div>', true), key('<div><i>a</i><i>b</i></div>', true));
});

test('the app’s own words have one key in every language', () => {
  const said = (words: string) => `<p><span data-amx-said='{"m":"mergeContinues"}'>${words}</span></p>`;
  // A "said" element adds its tag and attributes but no children, so the translated words never
  // reach the key.
  assert.equal(key(said('The merge goes on')), key(said('Der Merge läuft weiter')));
});
