import { clamp01 } from '../../../shared/stage/curves.ts';
import { type FigureFrame, FigureSim } from '../../../shared/stage/figureSim.ts';
import type { StagePoint } from '../../../shared/stage/orbitFrame.ts';
import { type Decorations, drawAround } from './drawAround.ts';
import { drawFace, placeEyes } from './drawFace.ts';
import { drawPanes, drawWires, placeBody, RADIUS_SHARE } from './drawFigure.ts';
import { drawReplyGarnish } from './drawReplyGarnish.ts';
import { layLight } from './layLight.ts';
import type { Brush, StageLook } from './runDrawing.ts';

/** The body of one canvas's steerwright. It outlives every change of the canvas's pixels. */
export function createSim(random: () => number = Math.random): FigureSim {
  return new FigureSim(random);
}

/** Draws the figure on a cleared canvas of `size` page pixels a side. Answers where its points stand, from its middle. */
export function paintFigure(
  brush: Brush,
  figure: FigureFrame,
  size: number,
  look: StageLook,
  decorations: Decorations = {},
): readonly StagePoint[] {
  const radius = size * RADIUS_SHARE;
  const worn = wear(figure);
  const body = placeBody(figure, radius);
  const face = body.sky?.face ?? 1;

  brush.save();
  brush.translate(size / 2 + worn.x * radius, size / 2 + worn.y * radius);
  brush.save();
  lean(brush, worn);
  drawWires(brush, figure, body, radius, look);
  clearFace(brush, figure, radius, face);
  // From here on behind what is drawn: the face is cleared of wires, not of the light and the glass around it.
  brush.globalCompositeOperation = 'destination-over';
  drawPanes(brush, body, figure, look);
  brush.restore();
  brush.globalCompositeOperation = 'destination-over';
  drawAround(brush, figure.snapshot, decorations, radius, look, true);
  brush.globalAlpha = 0.3 + 0.7 * face;
  drawHalo(brush, figure, radius, look);
  brush.globalCompositeOperation = 'source-over';
  brush.globalAlpha = face;
  lean(brush, worn);
  drawFace(brush, figure, radius, look);
  brush.restore();

  brush.save();
  brush.translate(size / 2, size / 2);
  drawAround(brush, figure.snapshot, decorations, radius, look, false);
  brush.restore();
  drawReply(brush, figure, size, worn, look);
  return body.spots;
}

/** How the whole figure is laid on its canvas: moved in its radii, leaned, and grown in both directions. */
interface Worn {
  readonly x: number;
  readonly y: number;
  readonly lean: number;
  readonly wide: number;
  readonly high: number;
}

function wear({ pose, targets, seconds }: FigureFrame): Worn {
  const breath = 1 + targets.breath * Math.sin(seconds * 1.5);
  const tremble = targets.jitter * Math.sin(seconds * 61);
  const grown = targets.scale * breath * (1 + pose.size);
  return {
    x: pose.x + tremble,
    y: pose.y,
    lean: pose.lean,
    wide: grown * (1 - pose.stretch * 0.7),
    high: grown * (1 + pose.stretch),
  };
}

function lean(brush: Brush, worn: Worn): void {
  brush.rotate(worn.lean);
  brush.scale(worn.wide, worn.high);
}

/** The strokes beside the figure that go with an answer. */
function drawReply(
  brush: Brush,
  figure: FigureFrame,
  size: number,
  { x, y, lean: angle, wide, high }: Worn,
  { colors }: StageLook,
): void {
  const { emote } = figure.snapshot;
  if (!emote) return;
  const [middle, radius] = [size / 2, size * RADIUS_SHARE];
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const pose = (across: number, down: number) => ({
    x: middle + radius * (x + across * wide * cos - down * high * sin),
    y: middle + radius * (y + across * wide * sin + down * high * cos),
  });
  const [left, right] = placeEyes(figure);
  drawReplyGarnish({
    canvas: brush,
    emote: emote.emote,
    et: emote.ms,
    c: { x: middle, y: middle },
    R: radius,
    size,
    col: colors.accent,
    warm: colors.hot,
    eyes: [pose(left.x, left.y), pose(right.x, right.y)],
    eyeR: radius * 0.1,
    pose,
  });
}

const MIDDLE = { x: 0, y: 0 } as const;

/** Ice around it, and ember in its middle while it works. */
function drawHalo(brush: Brush, { pose, targets }: FigureFrame, radius: number, { colors }: StageLook): void {
  const strength = Math.max(0, targets.glow + pose.glow * 0.6) * colors.haloBoost;
  layLight(brush, MIDDLE, radius * 0.95, colors.hot, clamp01(pose.heat) * (colors.isLight ? 0.2 : 0.3));
  layLight(brush, MIDDLE, radius * 1.85, colors.accent, (colors.isLight ? 0.11 : 0.26) * strength);
}

/** Wires fade where the face is, so that they don't cross its eyes. */
function clearFace(brush: Brush, figure: FigureFrame, radius: number, share: number): void {
  const [left, right] = placeEyes(figure);
  const [x, y] = [((left.x + right.x) / 2) * radius, left.y * radius];
  const reach = radius * 0.52;
  brush.save();
  brush.globalCompositeOperation = 'destination-out';
  brush.globalAlpha = share;
  brush.translate(x, y);
  brush.scale(1, 0.74);
  const hole = brush.createRadialGradient(0, 0, 0, 0, 0, reach);
  hole.addColorStop(0, 'rgba(0, 0, 0, 0.82)');
  hole.addColorStop(0.6, 'rgba(0, 0, 0, 0.6)');
  hole.addColorStop(1, 'rgba(0, 0, 0, 0)');
  brush.fillStyle = hole;
  brush.beginPath();
  brush.arc(0, 0, reach, 0, 2 * Math.PI);
  brush.fill();
  brush.restore();
}
