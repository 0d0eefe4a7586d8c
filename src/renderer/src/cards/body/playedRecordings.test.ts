import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withPlayedRecordings } from './playedRecordings.ts';

test("a recording stands in a player behind its poster, and only one that is the app's own copy", () => {
  const figure = (address: string) =>
    `<p>é</p><figure data-amx-demo="${address}"><img src="app-frame://images/p.png" alt="It &quot;opens&quot;"></figure><p>b</p>`;
  const copy = `app-frame://media/t1-${'0'.repeat(32)}`;
  const video = withPlayedRecordings(figure(`${copy}.mp4`));
  assert.match(video, /^<p>é<\/p><figure [^>]*><video [^>]*><\/video><\/figure><p>b<\/p>$/);
  assert.match(video, /src="app-frame:\/\/media\/t1-0+\.mp4" poster="app-frame:\/\/images\/p\.png"/);
  assert.match(video, /aria-label="It &quot;opens&quot;"/);
  assert.match(
    withPlayedRecordings(figure(`${copy}.gif`)),
    /<details><summary><img [^>]*p\.png[^>]*><\/summary><img/,
  );
  for (const address of ['https://example.com/a.mp4', 'shots/a.mp4']) {
    assert.equal(withPlayedRecordings(figure(address)), figure(address));
  }
});
