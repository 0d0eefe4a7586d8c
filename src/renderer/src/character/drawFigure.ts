import { type CrewColors, heated, mixRgb, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import {
  answerBand,
  bandLight,
  bankedHeat,
  CRYSTAL,
  climbingBand,
  crystalEdges,
  crystalFacets,
} from '../../../shared/stage/crystal.ts';
import { clamp01, lerp } from '../../../shared/stage/curves.ts';
import type { FigureFrame } from '../../../shared/stage/figureSim.ts';
import { type SkyBody, skyBody } from '../../../shared/stage/sky/skyBody.ts';
import { PANES, type Point3, WIRES } from '../../../shared/stage/tesseract.ts';
import { steerwrightGlowBlurPx } from './glow.ts';
import type { Brush, StageLook } from './runDrawing.ts';

/** The figure's radius as a share of its canvas's side. */
export const RADIUS_SHARE = 0.27;
/** From how far the figure is looked at, in its radii. */
const EYE_DISTANCE = 4.4;
const CRYSTAL_EDGES = crystalEdges(CRYSTAL);
const CRYSTAL_FACETS = crystalFacets(CRYSTAL);

export interface Spot {
  readonly x: number;
  readonly y: number;
  /** From 0, the far side, to 1. */
  readonly near: number;
  readonly height: number;
  /** How far from the middle it stands in space, in radii. */
  readonly out: number;
}

/** The figure's body where it is seen, around the brush's origin. */
export interface Body {
  readonly spots: readonly Spot[];
  /** Set while a piece takes its points into the sky. */
  readonly sky?: SkyBody;
}

export function placeBody({ points, pose, snapshot }: FigureFrame, radius: number): Body {
  const gather = 1 - clamp01(pose.gather) * 0.9 + Math.max(0, -pose.gather);
  const spots = points.map((point) => seen(point, radius * gather));
  const sky = skyBody(
    snapshot,
    spots.map(({ x, y }) => ({ x: x / radius, y: y / radius })),
  );
  if (!sky) return { spots };
  return {
    sky,
    spots: spots.map((spot, index) => {
      const { x, y } = sky.points[index] ?? { x: 0, y: 0 };
      return { ...spot, x: x * radius, y: y * radius };
    }),
  };
}

/** Draws the wires and points of the figure. */
export function drawWires(
  brush: Brush,
  frame: FigureFrame,
  body: Body,
  radius: number,
  look: StageLook,
): void {
  const { colors, ratio } = look;
  const { spots, sky } = body;
  const { pose, targets, crystal } = frame;
  const heat = clamp01(pose.heat + bankedHeat(frame.heardS) * crystal);
  const line = Math.max(0.8, radius * 0.0185);
  brush.lineCap = 'round';

  const own = sky?.wires ?? 1;
  const wires = [
    ...(crystal < 1 ? WIRES.map((wire) => ({ wire, share: (1 - crystal) * own })) : []),
    ...(crystal > 0 ? CRYSTAL_EDGES.map((wire) => ({ wire, share: crystal * own })) : []),
  ].flatMap(({ wire: [from, to], share }) => {
    const [a, b] = [spots[from], spots[to]];
    return a && b ? [{ a, b, share, near: (a.near + b.near) / 2, out: (a.out + b.out) / 2 }] : [];
  });

  // All the light around the wires at once: a blur for each of them would cost most of a frame.
  brush.save();
  brush.shadowColor = rgba(heated(colors.accent, colors, heat * 0.5), colors.isLight ? 0.4 : 0.85);
  brush.shadowBlur = steerwrightGlowBlurPx(targets.glow + pose.glow, radius / RADIUS_SHARE, ratio);
  brush.strokeStyle = rgba(colors.accent, (colors.isLight ? 0.12 : 0.3) * own);
  brush.lineWidth = line;
  brush.beginPath();
  for (const { a, b, near } of wires) {
    if (near < 0.45) continue;
    brush.moveTo(a.x, a.y);
    brush.lineTo(b.x, b.y);
  }
  brush.stroke();
  brush.restore();

  const answer = answerBand(frame.answeredMs);
  const climbing = climbingBand(frame.heardS);
  for (const { a, b, share, near, out } of wires.toSorted((one, other) => one.near - other.near)) {
    const height = (a.height + b.height) / 2;
    const band = clamp01(
      bandLight(height, climbing) * crystal + bandLight(height, answer.y) * answer.strength,
    );
    const color = lit(colors, near, out, heat, band);
    const alpha = lerp(0.3, 0.95, near ** 1.3) * share * colors.wireBoost;
    brush.strokeStyle = rgba(color, clamp01(alpha + band * 0.3));
    brush.lineWidth = line * lerp(0.62, 1.25, near) * (1 + band * 0.5);
    brush.beginPath();
    brush.moveTo(a.x, a.y);
    brush.lineTo(b.x, b.y);
    brush.stroke();
  }
  if (sky?.lines) drawLines(brush, sky.lines, spots, line, look);
  drawPoints(brush, frame, body, line, look, heat);
  drawRunners(brush, frame, body, line, look);
}

/** Where a point of the figure is seen. */
function seen({ x, y, z }: Point3, radius: number): Spot {
  const scale = EYE_DISTANCE / (EYE_DISTANCE - z);
  return {
    x: x * scale * radius,
    y: y * scale * radius,
    near: clamp01(0.5 + z * 0.62),
    height: y,
    out: Math.hypot(x, y, z),
  };
}

/** Its heat is in its middle: what turns inward begins to glow, and cools down on its way out. */
function lit(colors: CrewColors, near: number, out: number, heat: number, band: number): Rgb {
  const cool = mixRgb(colors.dim, colors.accent, clamp01(near * 1.35 - 0.1));
  const glow = clamp01((heat * 1.9 + 0.12 - out) * 3) * Math.min(1, heat * 5);
  return heated(cool, colors, Math.max(glow, band * 0.8));
}

/** The faces between the wires, as thin as soap: they give the figure its body. */
export function drawPanes(
  brush: Brush,
  { spots, sky }: Body,
  { crystal, targets, pose }: FigureFrame,
  { colors }: StageLook,
): void {
  const strength =
    (sky?.wires ?? 1) ** 2 * (colors.isLight ? 0.03 : 0.024) * (0.6 + targets.glow + clamp01(pose.glow));
  for (const [panes, share] of [
    [PANES, 1 - crystal],
    [CRYSTAL_FACETS, crystal * 2.4],
  ] as const) {
    if (share < 0.01) continue;
    for (const pane of panes) {
      const corners = pane.flatMap((index) => spots[index] ?? []);
      const near = corners.reduce((sum, corner) => sum + corner.near, 0) / corners.length;
      brush.fillStyle = rgba(colors.accent, strength * share * lerp(0.3, 1.5, near));
      brush.beginPath();
      for (const { x, y } of corners) brush.lineTo(x, y);
      brush.fill();
    }
  }
}

/** The lines by which people know a figure of the night sky. */
function drawLines(
  brush: Brush,
  { of: constellation, share }: NonNullable<SkyBody['lines']>,
  spots: readonly Spot[],
  line: number,
  { colors }: StageLook,
): void {
  brush.strokeStyle = rgba(colors.accent, 0.42 * share * colors.wireBoost);
  brush.lineWidth = line * 0.7;
  brush.beginPath();
  for (const [from, to] of constellation.lines) {
    const [a, b] = [spots[from], spots[to]];
    if (!a || !b) continue;
    // Each line draws itself from one star to the other.
    brush.moveTo(a.x, a.y);
    brush.lineTo(lerp(a.x, b.x, share), lerp(a.y, b.y, share));
  }
  brush.stroke();
}

function drawPoints(
  brush: Brush,
  { seconds, targets, crystal, pose }: FigureFrame,
  { spots, sky }: Body,
  line: number,
  { colors }: StageLook,
  heat: number,
): void {
  const sinks = new Set(CRYSTAL.sinks);
  for (const [index, { x, y, near, out }] of spots.entries()) {
    const flicker =
      1 - targets.shimmer * 0.5 * (0.5 + 0.5 * Math.sin(seconds * (2.1 + (index % 5) * 0.6) + index * 2));
    const share = (sinks.has(index) ? 1 - crystal : 1) * (sky?.dots.fade[index] ?? 1);
    const size = line * lerp(0.9, 2, near) * (1 + clamp01(pose.glow) * 0.4) * (sky?.dots.scale[index] ?? 1);
    const white = colors.isLight ? 0 : (sky?.dots.white[index] ?? 0);
    const color = mixRgb(lit(colors, near, out, heat, 0), [255, 255, 255], white);
    brush.fillStyle = rgba(color, clamp01(lerp(sky ? 0.7 : 0.35, 1, near) * flicker * share));
    brush.beginPath();
    brush.arc(x, y, size, 0, 2 * Math.PI);
    brush.fill();
    if (white < 0.3) continue;
    // A star shines beyond its disc.
    brush.fillStyle = rgba(color, 0.14 * white);
    brush.beginPath();
    brush.arc(x, y, size * 2.3, 0, 2 * Math.PI);
    brush.fill();
  }
}

/** Short lights that run along the wires while it works. */
function drawRunners(
  brush: Brush,
  { runners, targets, crystal }: FigureFrame,
  { spots, sky }: Body,
  line: number,
  { colors }: StageLook,
): void {
  const strength = clamp01(targets.pulse) * (1 - crystal) * (sky?.wires ?? 1);
  if (strength < 0.01) return;
  for (const { from, to, t } of runners) {
    const [a, b] = [spots[from], spots[to]];
    if (!a || !b) continue;
    const at = (share: number) => ({ x: lerp(a.x, b.x, clamp01(share)), y: lerp(a.y, b.y, clamp01(share)) });
    const near = lerp(a.near, b.near, t);
    const [tail, head] = [at(t - 0.36), at(t)];
    const light = brush.createLinearGradient(tail.x, tail.y, head.x, head.y);
    const color = colors.isLight ? colors.hot : mixRgb(colors.hot, [255, 255, 255], 0.3);
    light.addColorStop(0, rgba(colors.hot, 0));
    light.addColorStop(1, rgba(color, strength * lerp(0.35, 1, near)));
    brush.strokeStyle = light;
    brush.lineWidth = line * lerp(1, 2, near);
    brush.beginPath();
    brush.moveTo(tail.x, tail.y);
    brush.lineTo(head.x, head.y);
    brush.stroke();
  }
}
