/*
 * Plays the feed through one growing story in a staged page: 60 lines read at the end, one more
 * added, then a reader further up while two lines leave the top and two arrive. Each step starts
 * from the scroll place and rows that the step before left.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { untilInFrame } from '../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../test/standins/page.ts';
import type { FeedLine } from '../../shared/records/feedLine.ts';

const line = (at: number): FeedLine => ({ at, kind: 'info', text: `line ${at}` });
let lines = Array.from({ length: 60 }, (_, at) => line(at));
const stage = new PageStage(CALM, { 'amx:feed:recent': () => lines, 'amx:cards:list': () => [] });
after(() => stage.close());

test('Activity follows its newest line, and stands still for whoever reads further up', async () => {
  const { window } = await stage.open('window');
  const push = (next: readonly FeedLine[]) => {
    // Replaced before the event goes out, because the panel's next read is answered from `lines`.
    lines = [...next];
    window.push('amx:event', { type: 'steerwright_note', text: 'News' });
  };
  const feed = '[data-activity]';
  const within = (expression: string) =>
    untilInFrame(feed, `((feed) => ${expression})(document.querySelector('${feed}'))`);
  // One pixel of slack, as `scrollTop` can be a fraction.
  const atEnd = 'feed.scrollHeight - feed.clientHeight - feed.scrollTop <= 1';
  await within(`feed.children.length === 60 && ${atEnd} && !feed.hasAttribute('data-feed-below')`);
  // Each row that is painted now is known again by this.
  await within(`[...feed.children].every((row) => (row.known = true))`);
  push([...lines, line(60)]);
  await within(`feed.lastElementChild.textContent.includes('line 60') && ${atEnd}`);

  await within(
    `(feed.scrollTop = 270) && feed.hasAttribute('data-feed-above') && feed.hasAttribute('data-feed-below')`,
  );
  const top = `Math.round(feed.children[20].getBoundingClientRect().top)`;
  // Compared with undefined because a top of 0 would count as false.
  await within(`(globalThis.before = ${top}) !== undefined`);
  push([...lines.slice(2), line(61), line(62)]);
  await within(`feed.firstElementChild.textContent.includes('line 2')`);
  await within(
    `Math.abs(Math.round(feed.children[18].getBoundingClientRect().top) - globalThis.before) <= 1`,
  );
  await within(`[...feed.children].filter((row) => row.known).length === 58`);
  assert.equal(lines.length, 61);
  await window.close();
});
