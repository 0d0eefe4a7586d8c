/*
 * Checks the pure functions behind the feed: the keys that let rows survive a push, the count of
 * lines lost at the top by which the scroll place is corrected, and the lines that a lit task
 * marks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { feedKeysOf, focusedKeyOf, leadingDrop, linesInFocus, type PanelFeedLine } from './feedRows.ts';

const line = (at: number, text = `line ${at}`, taskKey?: string): PanelFeedLine => ({
  at,
  kind: 'info',
  text,
  ...(taskKey && { taskKey }),
});
const [a, b, c, d] = [line(1), line(2), line(3), line(4)];

test('lines that say the same have keys of their own, which stay when more follow', () => {
  const twice = feedKeysOf([a, a]);
  assert.equal(new Set(twice).size, 2);
  assert.deepEqual(feedKeysOf([a, a, a, b]).slice(0, 2), twice);
  assert.notDeepEqual(feedKeysOf([line(1, 'x', 'WEB-1')]), feedKeysOf([line(1, 'x')]));
});

test('it is known how many lines a push pushed out', () => {
  const pushes = [
    { painted: [a, b], pushed: [a, b, c], gone: 0 },
    { painted: [a, b, c], pushed: [c, d], gone: 2 },
    { painted: [a, a, b], pushed: [a, b, c], gone: 1 },
    { painted: [a, b, c], pushed: [line(1, 'worded anew'), b, c], gone: 0 },
    { painted: [a, b, c], pushed: [line(2, 'worded anew'), c, d], gone: 1 },
    { painted: [a, b], pushed: [c, d], gone: 2 },
    { painted: [], pushed: [a], gone: 0 },
  ];
  for (const { painted, pushed, gone } of pushes) assert.equal(leadingDrop(painted, pushed), gone);
});

test('the lines of the task that the window points at are marked', () => {
  const own = line(5, 'Merged it', 'WEB-2');
  const key = focusedKeyOf([{ id: 't2', key: 'WEB-2' }], 't2');
  assert.deepEqual([...linesInFocus([a, own], key)], [own]);
  // An unknown task has no key, so nothing is marked.
  assert.equal(linesInFocus([a, own], focusedKeyOf([], 't2')).size, 0);
});
