import { heated, mixRgb, rgba } from '../../../shared/stage/colors.ts';
import { clamp01 } from '../../../shared/stage/curves.ts';
import type { Brush, StageLook } from '../character/runDrawing.ts';
import { stampLight } from './stampLight.ts';

export interface FixedStar {
  readonly x: number;
  readonly y: number;
  /** In the page's pixels, from tip to tip. */
  readonly size: number;
  /** 1 while its crewmate works, 0 idle. */
  readonly work: number;
  readonly alpha: number;
  /** Light cast on it, from 0 to 1. */
  readonly flash: number;
  /** How much brighter or darker it is at this moment. */
  readonly twinkle: number;
}

/** Draws the star by which a pinned crewmate stands in the sky. */
export function drawFixedStar(brush: Brush, star: FixedStar, { colors }: StageLook): void {
  const { x, y, size, work, alpha, flash, twinkle } = star;
  const color = heated(colors.accent, colors, work);
  const core = colors.isLight ? color : mixRgb(color, [255, 255, 255], 0.65);
  const light = clamp01((0.62 + 0.3 * work + 0.4 * flash) * (1 + twinkle)) * alpha;
  const reach = (size / 2) * (1 + 0.35 * twinkle);
  stampLight(brush, star, size * 1.1, color, light * (colors.isLight ? 0.2 : 0.42));
  // Two thin flares across each other, the upright one longer.
  const thin = size * 0.055;
  brush.fillStyle = rgba(core, light * 0.85);
  for (const [across, down] of [
    [thin, reach],
    [reach * 0.7, thin],
  ] as const) {
    brush.beginPath();
    brush.moveTo(x - across, y);
    brush.lineTo(x, y - down);
    brush.lineTo(x + across, y);
    brush.lineTo(x, y + down);
    brush.fill();
  }
  brush.fillStyle = rgba(core, light);
  brush.beginPath();
  brush.arc(x, y, size * 0.11, 0, 2 * Math.PI);
  brush.fill();
}
