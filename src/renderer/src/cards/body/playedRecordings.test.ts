/*
 * Checks, on markup held in strings, which figures are read as recordings and how a poster is
 * wrapped in its play button.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingsIn, withPlayButtons } from './playedRecordings.ts';

test("a recording is played from its poster, and only one that is the app's own copy", () => {
  const figure = (address: string) =>
    `<p>é</p><figure data-amx-demo="${address}" data-amx-demo-duration="72400"><img src="app-frame://images/p.png" alt="It &quot;opens&quot;"></figure><p>b</p>`;
  const copy = `app-frame://media/t1-${'0'.repeat(32)}`;
  const body = figure(`${copy}.mp4`);
  assert.partialDeepStrictEqual(recordingsIn(body), [
    { src: `${copy}.mp4`, kind: 'mp4', poster: 'app-frame://images/p.png', caption: 'It "opens"' },
  ]);
  // The 72400 in the figure is in milliseconds: 72 whole seconds, shown as 1:12. The quotes in the
  // label must stay escaped, or they would end the attribute.
  assert.match(
    withPlayButtons(body),
    /^<p>é<\/p><figure [^>]*><button [^>]*aria-label="Play: It &quot;opens&quot;"><img [^>]*><span [^>]*>▶ 1:12<\/span><\/button><\/figure><p>b<\/p>$/,
  );
  assert.equal(recordingsIn(figure(`${copy}.gif`))[0]?.kind, 'gif');
  // A web address and a relative path both leave the markup exactly as it was.
  for (const address of ['https://example.com/a.mp4', 'shots/a.mp4']) {
    assert.equal(withPlayButtons(figure(address)), figure(address));
  }
});
