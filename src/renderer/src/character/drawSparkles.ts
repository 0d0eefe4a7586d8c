/*
 * Draws a ring of short strokes that moves outward and fades, wholly from the given progress.
 */
import { type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { easeOut } from '../../../shared/stage/curves.ts';
import type { Brush } from './runDrawing.ts';

const SPARKS = 12;

/** Short lines that fly outward to celebrate; `t` goes from 0 to 1. */
export function drawSparkles(
  brush: Brush,
  cx: number,
  cy: number,
  t: number,
  radius: number,
  color: Rgb,
): void {
  // Written as a negation so that NaN draws nothing either, like 0 and 1.
  if (!(t > 0 && t < 1)) return;
  const grow = easeOut(t);
  brush.strokeStyle = rgba(color, 0.85 * (1 - t * t));
  brush.lineWidth = 1.3;
  brush.lineCap = 'round';
  brush.beginPath();
  for (let index = 0; index < SPARKS; index++) {
    const angle = (index / SPARKS) * 2 * Math.PI + 1.7 + (index % 2 ? 0.2 : 0);
    const inner = radius * (0.55 + 0.45 * grow);
    // The strokes shrink as they fly, and the sine gives neighbours unequal lengths.
    const outer = inner + radius * 0.1 * (1 - 0.6 * t) * (0.7 + 0.3 * Math.sin(2.7 * index));
    const [x, y] = [Math.cos(angle), Math.sin(angle)];
    brush.moveTo(cx + x * inner, cy + y * inner);
    brush.lineTo(cx + x * outer, cy + y * outer);
  }
  brush.stroke();
}
