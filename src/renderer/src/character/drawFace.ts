import { mixRgb, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { clamp01, lerp } from '../../../shared/stage/curves.ts';
import type { FigureFrame } from '../../../shared/stage/figureSim.ts';
import type { Brush, StageLook } from './runDrawing.ts';

/** Where an eye is drawn, in the figure's own radii from its middle. */
export interface Eye {
  readonly x: number;
  readonly y: number;
}

const EYE = { apart: 0.205, up: 0.0, wide: 0.076, high: 0.16 } as const;
const OUTLINE = 14;

export function placeEyes({ gaze, pose }: FigureFrame): readonly [left: Eye, right: Eye] {
  const x = gaze.x * 0.15 + pose.yaw * 0.16;
  const y = EYE.up + gaze.y * 0.12 - pose.pitch * 0.2;
  // The far eye moves in as the head turns.
  const turned = Math.cos(gaze.x * 0.7);
  return [
    { x: x - EYE.apart * turned, y },
    { x: x + EYE.apart * turned, y },
  ];
}

/** Draws both eyes, in the figure's own room: its middle is 0, its radius `radius`. */
export function drawFace(
  brush: Brush,
  frame: FigureFrame,
  radius: number,
  { colors, ratio }: StageLook,
): void {
  const color = eyeColor(colors.accent, colors.isLight);
  const scale = frame.targets.eyeScale * (1 + frame.pose.wide) * sizeForSmall(radius);
  brush.save();
  brush.fillStyle = rgba(color, 1);
  brush.shadowColor = rgba(colors.accent, colors.isLight ? 0.35 : 0.95);
  brush.shadowBlur = radius * 0.16 * ratio;
  for (const [index, eye] of placeEyes(frame).entries()) {
    const wink = index === 1 ? clamp01(frame.pose.wink) : 0;
    const far = 1 - 0.16 * Math.max(0, index === 0 ? -frame.gaze.x : frame.gaze.x);
    traceEye(brush, eye.x * radius, eye.y * radius, {
      wide: EYE.wide * scale * radius * far,
      high: EYE.high * scale * radius,
      lid: Math.max(frame.lids * (1 - clamp01(frame.pose.smile) * 0.6), wink),
      smile: clamp01(frame.pose.smile),
    });
    brush.fill();
  }
  brush.restore();
}

/** In a small picture the eyes would be specks: they are what it is known by. */
function sizeForSmall(radius: number): number {
  return lerp(1.4, 1, clamp01((radius - 12) / 40));
}

function eyeColor(accent: Rgb, isLight: boolean): Rgb {
  return isLight ? mixRgb(accent, [8, 26, 44], 0.45) : mixRgb(accent, [255, 255, 255], 0.78);
}

interface EyeShape {
  readonly wide: number;
  readonly high: number;
  /** How far it is closed, from 0 to 1. */
  readonly lid: number;
  /** The lower lid rises into an arch, from 0 to 1. */
  readonly smile: number;
}

function traceEye(brush: Brush, cx: number, cy: number, shape: EyeShape): void {
  const { high, lid, smile } = shape;
  // A closed or smiling eye is a line, and as wide as one.
  const wide = shape.wide * (1 + 0.55 * Math.max(lid ** 2, smile));
  const line = shape.wide * (0.62 + 0.34 * smile);
  const edge = (t: number) => (1 - Math.abs(t) ** 2.6) ** (1 / 2.6);
  const points = Array.from({ length: OUTLINE + 1 }, (_, index) => {
    const t = -Math.cos((index / OUTLINE) * Math.PI);
    const round = edge(t);
    const openTop = -high * round;
    const openFoot = high * round;
    // Closed it hangs a little, smiling it is an arch.
    const shutMiddle = high * 0.16 * round + high * 0.12;
    const smileTop = -high * 0.62 * (1 - t * t) + high * 0.1;
    const top = lerp(
      lerp(openTop, shutMiddle - (line / 2) * round, lid),
      smileTop - (line / 2) * round,
      smile,
    );
    const foot = lerp(
      lerp(openFoot, shutMiddle + (line / 2) * round, lid),
      smileTop + (line / 2) * round,
      smile,
    );
    return { x: cx + t * wide, top: cy + top, foot: cy + foot };
  });
  brush.beginPath();
  for (const { x, top } of points) brush.lineTo(x, top);
  for (const { x, foot } of points.toReversed()) brush.lineTo(x, foot);
  brush.closePath();
}
