/*
 * Checks the width arithmetic for cards, threads and rails. Tables of worked cases pin the limits
 * where a width is capped or the rails fold, and a sweep over window widths checks that the result
 * stays centred with enough air beside it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type CardSizeRequest,
  cardPlacement,
  cardWidthFor,
  centeredRailsWidth,
  requestedCardWidth,
  threadPlacement,
} from './geometry.ts';

test('a card asks for the width of its size, or for the one it was dragged to', () => {
  // A dragged width wins over the named size, but is held between 480 and 1040: 200 becomes 480
  // and 5000 becomes 1040.
  for (const [request, width] of [
    [{}, 800],
    [{ width: 'regular' }, 560],
    [{ dragged: 200 }, 480],
    [{ dragged: 5000 }, 1040],
    [{ width: 'full', dragged: 500 }, 500],
  ] as const) {
    assert.equal(requestedCardWidth(request), width, JSON.stringify(request));
  }
  assert.equal(cardWidthFor({ width: 'full' }, 2560), 1040);
  assert.equal(cardWidthFor({ width: 'full' }, 600), 568);
});

test('the rails fold away only for a card that can not give way itself', () => {
  // Window, clearance, request, then the expected card and fold. In the first row 1200 - 600 - 32
  // leaves 568, above the 560 needed, so the undragged card shrinks instead. A card dragged to 560
  // folds the rails at 591 beside them (559 left), but not at 592.
  const cases: readonly (readonly [number, number, CardSizeRequest, number, boolean])[] = [
    [1200, 600, {}, 568, false],
    [1512, 604.8, {}, 800, false],
    [1200, 600, { width: 'regular' }, 560, false],
    [960, 600, {}, 800, true],
    [1440, 600, { dragged: 700 }, 700, false],
    [1200, 600, { dragged: 700 }, 700, true],
    [600 + 591, 600, { dragged: 560 }, 560, true],
    [600 + 592, 600, { dragged: 560 }, 560, false],
    [625 + 592, 625, { dragged: 560 }, 560, false],
    [700, 0, { width: 'full' }, 668, false],
  ];
  for (const [window, clearance, request, card, folded] of cases) {
    assert.deepEqual(cardPlacement(window, clearance, request), { folded, card }, `${window} ${clearance}`);
  }
});

test('a thread stands beside its card, or in its place on a narrow stage', () => {
  // At 1440 with 600 for the rails, 1440 - 600 - 32 - 360 leaves 448. At 1200 just 208 would be
  // left, below the floor of 400, so the rails fold.
  const beside = (card: number, folded = false) => ({ home: 'beside', folded, card, thread: 360 });
  assert.deepEqual(threadPlacement(1728, 0, 800), beside(800));
  assert.deepEqual(threadPlacement(1440, 600, 800), beside(448));
  assert.deepEqual(threadPlacement(1440, 600, 560), beside(448));
  assert.deepEqual(threadPlacement(1200, 600), beside(560, true));
  assert.equal(threadPlacement(719, 0).home, 'in-place');
});

test('a card and its thread keep clear of the rails in every window', () => {
  for (let width = 960; width <= 2560; width += 7) {
    const rail = Math.max(300, width / 5);
    for (const [left, right] of [
      [rail, 0],
      [0, rail],
      [rail, rail],
      [0, 0],
    ] as const) {
      const { folded, card, thread } = threadPlacement(width, centeredRailsWidth(left, right), 800);
      const air = (width - card - thread) / 2;
      // Half the margin, 16, must remain on either side, plus the wider rail unless folded. The
      // 0.01 absorbs rounding, as a fifth of the window is often a fraction.
      assert.ok(air + 0.01 >= 16 + (folded ? 0 : Math.max(left, right)), `${width}: ${air}`);
    }
  }
  assert.equal(centeredRailsWidth(300, 320), 640);
});
