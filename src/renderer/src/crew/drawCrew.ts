/*
 * Paints one orbit frame onto a canvas from back to front: orbit lines, links, programs, the crew
 * by rising depth, and packets on top. `drawCrew` turns scene points into canvas points, so its
 * helpers get positions that are ready to use and scale only the lengths. Nothing is kept from one
 * call to the next except the brush's own state, so each helper sets the strokes and fills it
 * needs and undoes a dash or a clip before it returns.
 */
import { type CrewColors, mixRgb, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { clamp01, lerp } from '../../../shared/stage/curves.ts';
import { projectPlane } from '../../../shared/stage/orbit/planes.ts';
import { PROGRAM_PX } from '../../../shared/stage/orbit/stageMarks.ts';
import type {
  CrewmateFrame,
  LinkFrame,
  OrbitFrame,
  OrbitLine,
  PacketFrame,
  ProgramFrame,
  StagePoint,
} from '../../../shared/stage/orbitFrame.ts';
import { twinkleOf } from '../../../shared/stage/sky/fixedStars.ts';
import type { Brush, StageFrame, StageLook } from '../character/runDrawing.ts';
import { drawCrewmate, seedOf } from './drawCrewmate.ts';
import { drawFixedStar } from './drawFixedStar.ts';
import { stampLight } from './stampLight.ts';

/** Where the crew's scene lies on a canvas. */
export interface CrewPlace extends StagePoint {
  /** The page's pixels for each of the scene's. */
  readonly scale: number;
}

const WHITE: Rgb = [255, 255, 255];
/**
 * Steps of 5 degrees, short enough for straight pieces to pass for a curve.
 */
const ORBIT_STEPS = 72;
/** The room between an arrow and the glyphs that it joins, as a share of their size. */
const ARROW_GAP = 0.72;
/**
 * How far the curve's control point is pushed aside, as a share of the distance: 12 pixels on 100,
 * of which the line itself bows out by about half.
 */
const ARROW_BEND = 0.12;

/** Draws the whole crew: its orbits, how it belongs together, and everybody from the farthest to the nearest. */
export function drawCrew(
  brush: Brush,
  frame: OrbitFrame,
  { x, y, scale }: CrewPlace,
  look: StageLook,
  { now, settled }: Pick<StageFrame, 'now' | 'settled'>,
): void {
  const { colors } = look;
  // With `x` at 400 and a scale of 0.5, a scene point at 10 lands on 405.
  const put = (point: StagePoint) => ({ x: x + point.x * scale, y: y + point.y * scale });
  // The first orbit keeps its full strength; the others come and go with `planeBlend`.
  for (const [index, orbit] of frame.orbits.entries()) {
    drawOrbit(brush, orbit, { x, y, scale }, colors, index ? frame.planeBlend : 1);
  }
  for (const cluster of frame.clustered ?? []) {
    for (const orbit of cluster.orbits) drawOrbit(brush, orbit, { ...put(cluster), scale }, colors, 0.8);
  }
  // A link names its ends by id, and one whose end isn't in this frame's crew is passed over.
  const byId = new Map(frame.crew.map((crewmate) => [crewmate.id, crewmate]));
  for (const link of frame.links) {
    const [from, to] = [byId.get(link.fromId), byId.get(link.toId)];
    if (from && to) drawLink(brush, link.kind, from, to, put, scale, colors);
  }
  for (const program of frame.programs) drawProgram(brush, program, { ...put(program), scale }, colors);
  // Sorting a copy leaves the frame's own order alone. The greatest depth is drawn last and so
  // covers the rest; a crewmate without a depth sorts as 0.
  for (const crewmate of frame.crew.toSorted((one, other) => (one.depth ?? 0) - (other.depth ?? 0))) {
    const near = clamp01(crewmate.depth ?? 0.5);
    // Nearness swells a glyph: a size of 40 at scale 1 becomes 33.6 at depth 0 and 45.6 at depth
    // 1.
    const size = crewmate.size * scale * lerp(0.84, 1.14, near);
    if (crewmate.streak) drawStreak(brush, crewmate, crewmate.streak.map(put), size, colors);
    const place = { ...put(crewmate), size };
    drawCrewmate(brush, crewmate, place, look, settled ? 0 : now);
    const { star, work, job = 0, flash, alpha, unfold } = crewmate;
    // `drawCrewmate` folds its solid away by `1 - star` while the light below grows by `star`, so
    // one passes into the other.
    if (!star) continue;
    const twinkle = twinkleOf(seedOf(crewmate.id), now, settled);
    const light = { work: Math.max(work, job), flash, alpha: alpha * unfold * star, twinkle };
    drawFixedStar(brush, { ...place, ...light }, look);
  }
  for (const packet of frame.packets) drawPacket(brush, packet, put(packet), scale, colors);
}

/** An orbit's line, which fades behind the steerwright. */
function drawOrbit(
  brush: Brush,
  { plane, radius }: OrbitLine,
  { x, y, scale }: CrewPlace,
  colors: CrewColors,
  strength: number,
): void {
  // The far end of the orbit. Its mirror image through the middle is the near end, and the
  // gradient runs between the two.
  const far = projectPlane(plane, -Math.PI / 2, radius * scale);
  const light = brush.createLinearGradient(x + far.x, y + far.y, x - far.x, y - far.y);
  light.addColorStop(0, rgba(colors.accent, 0.07 * strength * colors.wireBoost));
  light.addColorStop(1, rgba(colors.accent, 0.26 * strength * colors.wireBoost));
  brush.strokeStyle = light;
  brush.lineWidth = 1;
  brush.beginPath();
  // On an empty path the first `lineTo` only sets the starting point, and `closePath` draws the
  // last piece back to it.
  for (let step = 0; step < ORBIT_STEPS; step++) {
    const point = projectPlane(plane, (step / ORBIT_STEPS) * 2 * Math.PI, radius * scale);
    brush.lineTo(x + point.x, y + point.y);
  }
  brush.closePath();
  brush.stroke();
}

function drawLink(
  brush: Brush,
  kind: LinkFrame['kind'],
  from: CrewmateFrame,
  to: CrewmateFrame,
  put: (point: StagePoint) => StagePoint,
  scale: number,
  colors: CrewColors,
): void {
  const [start, end] = [put(from), put(to)];
  const length = Math.hypot(end.x - start.x, end.y - start.y);
  const gaps = [from, to].map(({ size }) => size * scale * ARROW_GAP);
  const [leaving = 0, arriving = 0] = gaps;
  // Fewer than 4 pixels between the gaps leave no room for an arrow. Two glyphs of size 40 at
  // scale 1 have gaps of 28.8 each and so need 61.6. This also keeps a length of 0 out of the
  // division below.
  if (length < leaving + arriving + 4) return;
  const [dx, dy] = [(end.x - start.x) / length, (end.y - start.y) / length];
  // A slight bend keeps two arrows apart that lead to and fro.
  const bend = length * ARROW_BEND;
  // The push is at right angles to the way, so it changes sides with the direction: from (0, 0) to
  // (100, 0) the control point is (50, 12), and on the way back (50, -12).
  const middle = { x: (start.x + end.x) / 2 - dy * bend, y: (start.y + end.y) / 2 + dx * bend };
  const tail = toward(start, middle, leaving);
  const tip = toward(end, middle, arriving);
  // The fainter end decides, so an arrow never outshines a crewmate that is fading in or out.
  const alpha = Math.min(from.alpha * from.unfold, to.alpha) * (kind === 'review' ? 0.7 : 0.5);
  const color =
    kind === 'review' ? mixRgb(colors.accent, colors.isLight ? colors.accent : WHITE, 0.3) : colors.accent;
  brush.strokeStyle = rgba(color, clamp01(alpha * colors.wireBoost));
  brush.lineWidth = 1.1;
  brush.lineCap = 'round';
  brush.setLineDash(kind === 'wait' ? [2.5, 4.5] : []);
  brush.beginPath();
  brush.moveTo(tail.x, tail.y);
  brush.quadraticCurveTo(middle.x, middle.y, tip.x, tip.y);
  brush.stroke();
  // The dash stays on the brush until it is changed, and would otherwise break up the arrowhead
  // and later lines.
  brush.setLineDash([]);
  // A quadratic curve arrives in the direction from its control point to its end, so the head is
  // turned along that and not along the straight line between the crewmates.
  const heading = Math.atan2(tip.y - middle.y, tip.x - middle.x);
  brush.beginPath();
  // Wing, tip, wing in one stroke: the wings lie 6 pixels back, half a radian to either side.
  for (const side of [-1, 0, 1]) {
    const angle = heading + Math.PI + side * 0.5;
    const back = side ? 6 : 0;
    brush.lineTo(tip.x + Math.cos(angle) * back, tip.y + Math.sin(angle) * back);
  }
  brush.stroke();
}

/**
 * The point `way` along the line from one point to the other. If both coincide, the length of 1
 * avoids a division by zero and `from` comes back.
 */
function toward(from: StagePoint, to: StagePoint, way: number): StagePoint {
  const length = Math.hypot(to.x - from.x, to.y - from.y) || 1;
  return { x: from.x + ((to.x - from.x) / length) * way, y: from.y + ((to.y - from.y) / length) * way };
}

/** A program's mark: a ring with a gem in it that fills from its foot as parts are done. */
function drawProgram(
  brush: Brush,
  { gem, lit }: ProgramFrame,
  { x, y, scale }: CrewPlace,
  colors: CrewColors,
): void {
  const radius = (PROGRAM_PX / 2) * scale;
  const color = colors.accent;
  const glow = colors.isLight ? 0.6 : 1;
  stampLight(brush, { x, y }, radius * 2.6, color, (0.2 + 0.16 * gem) * glow);
  stampLight(brush, { x, y }, radius * 3, colors.hot, lit * glow);
  brush.lineWidth = 1.2;
  // The hot ring lies over the accent one and shows only as far as `lit` goes.
  for (const [light, alpha] of [
    [color, 0.6 * colors.wireBoost],
    [colors.hot, lit],
  ] as const) {
    brush.strokeStyle = rgba(light, clamp01(alpha));
    brush.beginPath();
    brush.arc(x, y, radius, 0, 2 * Math.PI);
    brush.stroke();
  }
  if (gem <= 0.004) return;

  const inner = radius * 0.66;
  const hexagon = () => {
    brush.beginPath();
    for (let corner = 0; corner < 6; corner++) {
      const angle = (corner / 6) * 2 * Math.PI - Math.PI / 2;
      brush.lineTo(x + Math.cos(angle) * inner, y + Math.sin(angle) * inner);
    }
    brush.closePath();
  };
  // The clip holds until `restore`; without the pair, everything drawn later would be cut to this
  // gem.
  brush.save();
  hexagon();
  brush.clip();
  brush.fillStyle = rgba(color, 0.55 + 0.4 * lit);
  // The level rises by height: with `inner` at 10 and `gem` at 0.25, the fill is 5 high and
  // reaches from `y + 5` to the foot at `y + 10`.
  brush.fillRect(x - inner, y + inner - 2 * inner * gem, 2 * inner, 2 * inner * gem);
  brush.restore();
  brush.strokeStyle = rgba(color, clamp01(0.45 * colors.wireBoost));
  hexagon();
  brush.stroke();
}

function drawStreak(
  brush: Brush,
  crewmate: CrewmateFrame,
  points: readonly StagePoint[],
  size: number,
  colors: CrewColors,
): void {
  // The points are in canvas pixels already, with the head first; an empty streak draws nothing.
  const [head, tail] = [points[0], points.at(-1)];
  if (!head || !tail) return;
  const color = mixRgb(colors.accent, colors.hot, crewmate.work);
  const light = brush.createLinearGradient(head.x, head.y, tail.x, tail.y);
  light.addColorStop(0, rgba(color, 0.7 * crewmate.alpha));
  light.addColorStop(1, rgba(color, 0));
  brush.strokeStyle = light;
  brush.lineWidth = size * 0.16;
  brush.lineCap = 'round';
  brush.beginPath();
  for (const point of points) brush.lineTo(point.x, point.y);
  brush.stroke();
}

function drawPacket(
  brush: Brush,
  { direction }: PacketFrame,
  { x, y }: StagePoint,
  scale: number,
  colors: CrewColors,
): void {
  const color = direction === 'report' ? colors.hot : colors.accent;
  stampLight(brush, { x, y }, 17 * scale, color, 0.75);
  // On a dark look the dot is mostly white within its coloured light; on a light one it keeps the
  // full colour.
  brush.fillStyle = rgba(colors.isLight ? color : mixRgb(color, WHITE, 0.7), 1);
  brush.beginPath();
  brush.arc(x, y, 2.4 * scale, 0, 2 * Math.PI);
  brush.fill();
}
