/*
 * Checks `panelsToFold` on plain data, where the result rests only on heights, slots, the room and
 * the pick.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type PanelInRail, panelsToFold } from './railFolds.ts';

const top = (id: string, height = 120): PanelInRail => ({ id, y: 'top', height });
const bottom = (id: string, height = 120): PanelInRail => ({ id, y: 'bottom', height });

test('a rail folds what stands furthest from the edges of the window, and never everything', () => {
  const four = [top('a'), top('b'), bottom('c'), bottom('d')];
  // Four panels need 4 × 120 + 3 × 12 = 516. With 515, the More row takes 40, then `a`, `d` and
  // `b` take 132 each, and the 79 left is too little for `c`.
  const cases = [
    { panels: four, room: 516, folded: [] },
    { panels: four, room: 515, folded: ['c'] },
    { panels: four, room: 400, folded: ['b', 'c'] },
    { panels: four, room: 400, pick: 'c', folded: ['d', 'b'] },
    { panels: four, room: 100, folded: ['d', 'b', 'c'] },
    { panels: [top('a'), top('b', 40), top('c')], room: 300, folded: ['c'] },
    { panels: [], room: 0, folded: [] },
  ];
  for (const { panels, room, pick, folded } of cases)
    assert.deepEqual(panelsToFold(panels, room, pick), folded);
});
