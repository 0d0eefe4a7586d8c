import { clamp01 } from '../../../shared/stage/curves.ts';
import { type Attention, type FigureFrame, FigureSim } from '../../../shared/stage/figureSim.ts';
import type { MachineSnapshot } from '../../../shared/stage/machineSnapshot.ts';
import type { StagePoint } from '../../../shared/stage/orbitFrame.ts';
import { type Decorations, drawAround } from './drawAround.ts';
import { drawFace, placeEyes } from './drawFace.ts';
import { drawPanes, drawWires, placeBody } from './drawFigure.ts';
import { drawReplyGarnish } from './drawReplyGarnish.ts';
import { layLight } from './layLight.ts';
import type { Brush, StageFrame, StageLook } from './runDrawing.ts';

/** The figure's radius as a share of its canvas's side. */
export const RADIUS_SHARE = 0.27;

/** The body of one canvas's steerwright. It outlives every change of the canvas's pixels. */
export function createSim(random: () => number = Math.random): FigureSim {
  return new FigureSim(random);
}

/** Moves the body on by the frame's step and draws it, as `paintFigure` does. */
export function drawFrame(
  brush: Brush,
  sim: FigureSim,
  snapshot: MachineSnapshot,
  size: number,
  frame: StageFrame,
  look: StageLook,
  attention?: Attention,
): readonly StagePoint[] {
  const figure = frame.settled
    ? sim.settle(snapshot)
    : sim.advance(snapshot, frame.step, frame.realStep, attention);
  return paintFigure(brush, figure, size, look);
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
  const { pose, targets, seconds } = figure;
  const breath = 1 + targets.breath * Math.sin(seconds * 1.5);
  const tremble = targets.jitter * Math.sin(seconds * 61);
  const grown = targets.scale * breath * (1 + pose.size);

  const wear = () => {
    brush.rotate(pose.lean);
    brush.scale(grown * (1 - pose.stretch * 0.7), grown * (1 + pose.stretch));
  };
  const body = placeBody(figure, radius);

  brush.save();
  brush.translate(size / 2 + (pose.x + tremble) * radius, size / 2 + pose.y * radius);
  brush.save();
  wear();
  drawWires(brush, figure, body, radius, look);
  const face = body.sky?.face ?? 1;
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
  wear();
  brush.globalAlpha = face;
  drawFace(brush, figure, radius, look);
  brush.restore();
  brush.save();
  brush.translate(size / 2, size / 2);
  drawAround(brush, figure.snapshot, decorations, radius, look, false);
  brush.restore();

  const { emote } = figure.snapshot;
  if (!emote) return body.spots;
  const middle = { x: size / 2, y: size / 2 };
  const [cos, sin] = [Math.cos(pose.lean), Math.sin(pose.lean)];
  const posed = (x: number, y: number) => {
    const [across, down] = [x * (1 - pose.stretch * 0.7) * grown, y * (1 + pose.stretch) * grown];
    return {
      x: middle.x + radius * (pose.x + across * cos - down * sin),
      y: middle.y + radius * (pose.y + across * sin + down * cos),
    };
  };
  const [left, right] = placeEyes(figure);
  drawReplyGarnish({
    canvas: brush,
    emote: emote.emote,
    et: emote.ms,
    c: middle,
    R: radius,
    size,
    col: look.colors.accent,
    warm: look.colors.hot,
    eyes: [posed(left.x, left.y), posed(right.x, right.y)],
    eyeR: radius * 0.1,
    pose: posed,
  });
  return body.spots;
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
