import { luminance, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import type { Brush } from './runDrawing.ts';

const STEPS = 8;
const WIDTH = 0.42;
/** Below this a canvas rounds a bright colour away and keeps the opacity, which darkens a dark ground. */
const LEAST_BRIGHT = 2 / 255;
const LEAST = 0.4 / 255;

/** Lays round light around a place. It has no edge, however dark the ground. */
export function layLight(
  brush: Brush,
  { x, y }: { readonly x: number; readonly y: number },
  reach: number,
  color: Rgb,
  alpha: number,
): void {
  const strength = Math.min(1, alpha);
  const least = luminance(color) > 0.6 ? LEAST_BRIGHT : LEAST;
  if (!(reach > 0 && strength > least)) return;
  const end = Math.min(1, WIDTH * Math.sqrt(Math.log(strength / least)));
  const light = brush.createRadialGradient(x, y, 0, x, y, reach);
  for (let step = 0; step <= STEPS; step++) {
    const at = (step / STEPS) * end;
    light.addColorStop(at, rgba(color, strength * Math.exp(-((at / WIDTH) ** 2))));
  }
  light.addColorStop(end, rgba(color, 0));
  brush.fillStyle = light;
  brush.fillRect(x - reach, y - reach, 2 * reach, 2 * reach);
}
