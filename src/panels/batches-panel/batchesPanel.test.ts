/*
 * Stages the batches panel and its details card, first with no batch and then with a held one, and
 * walks the details by keyboard. The handler reads `batches` when it is called, so the test fills
 * that variable before it pushes the event. Focus is put into the panel's frame and later into the
 * card's frame, since a key press goes to the frame that has the focus.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { untilInFrame } from '../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../test/standins/page.ts';
import type { BatchesView } from '../../shared/records/batchesView.ts';

const member = (key: string) => ({ taskId: key, key, title: `The change ${key}` });
/**
 * The two members become stops 0 and 1 in the details, and the hold adds a button as stop 2. The
 * key presses below count on these three.
 */
const HELD: BatchesView = {
  ...{ repoId: 'web', name: 'Web shop', waiting: 1 },
  open: {
    ...{ label: '#57', members: [member('WEB-1'), member('WEB-2')], repair: null },
    hold: { at: 0, head: 'a1', reason: 'checks', checks: ['build'] },
  },
  finished: [{ label: '#55', outcome: 'merged', at: Date.now() }],
};
let batches: BatchesView[] = [];
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:projects:list': () => [],
  'amx:repos:batches': () => batches,
});
after(() => stage.close());

test('the panel comes with the first batch, and its details are walked by keyboard', async () => {
  const { window, person, until } = await stage.open('window');
  await until(`document.querySelector('[data-side-panel]')`);
  const panel = `document.querySelector('[data-side-panel="batches-panel"]')`;
  assert.equal(await person.read(`Boolean(${panel})`), false);
  batches = [HELD];
  window.push('amx:repos:batches', HELD);
  await until(panel);
  const shows = (words: string) =>
    untilInFrame('[data-batches]', `document.body.innerText.includes(${JSON.stringify(words)})`);
  await shows('#57 Held, since its checks failed: build.');
  await shows('1 change waits for the next batch.');
  await shows('#55 was merged.');
  await person.read(`${panel}.querySelector('iframe').focus()`);
  await person.press('Tab');
  await untilInFrame('[data-batches]', `document.activeElement.textContent === 'Details'`);
  await person.press('Enter');
  // Waits until the focused element is the given stop in document order. While the focus is
  // elsewhere `indexOf` gives -1, which equals none of the stops asked for.
  const at = (stop: number) =>
    untilInFrame(
      '[data-batch-details]',
      `[...document.querySelectorAll('[data-batches-stop]')].indexOf(document.activeElement) === ${stop}`,
    );
  await until(`document.querySelector('[data-stage-entry=shown] iframe')`);
  await untilInFrame('[data-batch-details]', 'true');
  await person.read(`document.querySelector('[data-stage-entry=shown] iframe').focus()`);
  await person.press('Tab');
  await at(0);
  await person.press('End');
  await at(2);
  // The focus is already on the last stop, so it stays there: min(2 + 1, 3 - 1) = 2.
  await person.press('ArrowDown');
  await at(2);
  await person.press('ArrowUp');
  await at(1);
  await person.press('Home');
  await at(0);
});
