import type { Rgb } from '../../../shared/stage/colors.ts';
import type { StagePoint } from '../../../shared/stage/orbitFrame.ts';
import { layLight } from '../character/layLight.ts';
import type { Brush } from '../character/runDrawing.ts';

const SIDE = 96;
/** Colours nearer to each other than this share a stamp. */
const STEP = 12;
const MOST = 64;
const stamps = new Map<string, OffscreenCanvas>();

/** Lays round light around a place, as `layLight` does, from a picture painted once: a whole crew glows in each frame. */
export function stampLight(
  brush: Brush,
  { x, y }: StagePoint,
  reach: number,
  color: Rgb,
  alpha: number,
): void {
  if (!(reach > 0 && alpha > 0.004)) return;
  const before = brush.globalAlpha;
  brush.globalAlpha = before * Math.min(1, alpha);
  brush.drawImage(stampOf(color), x - reach, y - reach, 2 * reach, 2 * reach);
  brush.globalAlpha = before;
}

function stampOf(color: Rgb): OffscreenCanvas {
  const near = color.map((channel) => Math.min(255, Math.round(channel / STEP) * STEP));
  const name = near.join();
  const known = stamps.get(name);
  if (known) return known;
  if (stamps.size >= MOST) stamps.clear();
  const stamp = new OffscreenCanvas(SIDE, SIDE);
  const brush = stamp.getContext('2d');
  const [red = 0, green = 0, blue = 0] = near;
  if (brush) layLight(brush, { x: SIDE / 2, y: SIDE / 2 }, SIDE / 2, [red, green, blue], 1);
  stamps.set(name, stamp);
  return stamp;
}
