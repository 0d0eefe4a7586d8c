/*
 * Checks the arithmetic of the box on a 1280 by 800 picture, and on tiny ones where rounding would
 * otherwise reach zero.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keyStep, middleBox, movedBox, sizedBox } from './pictureBox.ts';

test('the keys make, move and size a box inside the picture', () => {
  const picture = { width: 1280, height: 800 };
  const box = middleBox(picture);
  assert.deepEqual(box, { x: 480, y: 300, width: 320, height: 200 });
  // 1280 / 100 is 12.8 and rounds to 13; 60 / 100 rounds to 1.
  assert.deepEqual([keyStep(picture), keyStep({ width: 60, height: 40 })], [13, 1]);
  assert.deepEqual(movedBox(picture, box, -13, 13), { ...box, x: 467, y: 313 });
  assert.deepEqual(movedBox(picture, box, -2000, 2000), { ...box, x: 0, y: 600 });
  assert.deepEqual(sizedBox(picture, box, 13, -13), { ...box, width: 333, height: 187 });
  // From x 480 only 800 pixels remain to the right edge, and height stops at 1.
  assert.deepEqual(sizedBox(picture, box, 2000, -2000), { ...box, width: 800, height: 1 });
  assert.deepEqual(middleBox({ width: 1, height: 1 }), { x: 0, y: 0, width: 1, height: 1 });
});
