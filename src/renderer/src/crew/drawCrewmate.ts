import { type CrewColors, heated, mixRgb, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { clamp01, lerp } from '../../../shared/stage/curves.ts';
import type { CrewmateFrame } from '../../../shared/stage/orbitFrame.ts';
import type { Brush, StageLook } from '../character/runDrawing.ts';
import { PLAIN_SOLID, SOLIDS, type Solid } from './solids.ts';
import { stampLight } from './stampLight.ts';

/** The gate of a batch, which a crewmate wears while its change waits in one. */
export const BATCH_GATE = {
  /** The radius of its arcs, as a share of the glyph's size. */
  ring: 0.8,
  arcDeg: 110,
  line: 1.2,
  alpha: 0.6,
  turnRadPerS: 0.5,
} as const;

/** How bright an idle crewmate is beside one at work: it recedes, and keeps its colour. */
const IDLE_STRENGTH = 0.62;
const SPIN_RAD_PER_S = 0.55;
/** Work quickens a crewmate's turn by so much to either side. */
const WORK_SWING = 0.5;
const WHITE: Rgb = [255, 255, 255];

/** The light of a crewmate that is so far at work, or so far banked on a job in the background. */
export function crewmateLight(
  colors: CrewColors,
  work: number,
  job = 0,
): { readonly color: Rgb; readonly strength: number } {
  const heat = Math.max(clamp01(work), clamp01(job));
  return {
    color: heated(colors.accent, colors, heat),
    strength: lerp(IDLE_STRENGTH, 1, Math.max(clamp01(work), 0.45 * clamp01(job))),
  };
}

/** Draws a crewmate's glyph round a point of the canvas, `size` of the page's pixels large. */
export function drawCrewmate(
  brush: Brush,
  crewmate: CrewmateFrame,
  { x, y, size }: { readonly x: number; readonly y: number; readonly size: number },
  { colors }: StageLook,
  now: number,
): void {
  const { alpha, work, job = 0, flash, spark, star = 0, depth = 0.75 } = crewmate;
  const unfold = crewmate.unfold * (1 - star);
  const near = clamp01(depth);
  const light = crewmateLight(colors, work, job);
  const shown = alpha * light.strength * lerp(0.62, 1, near);
  if (!(shown > 0.004)) return;
  const color = mixRgb(light.color, colors.isLight ? light.color : WHITE, 0.5 * clamp01(flash));
  const seed = seedOf(crewmate.id);
  const breath = 1 + 0.12 * work * Math.sin(now / 700 + seed);
  const glow = (colors.isLight ? 0.22 : 0.34) * colors.haloBoost * (lerp(0.5, 1, work) + flash) * breath;
  stampLight(brush, { x, y }, size * lerp(1.05, 1.5, work), color, shown * glow);

  if (spark > 0.004) {
    const core = colors.isLight ? color : mixRgb(color, WHITE, 0.7);
    stampLight(brush, { x, y }, size * 0.9, color, shown * spark * 0.7);
    brush.fillStyle = rgba(core, alpha * spark);
    dot(brush, x, y, size * 0.085);
  }
  if (unfold > 0.004) {
    const solid = crewmate.tier ? SOLIDS[crewmate.tier] : PLAIN_SOLID;
    drawSolid(brush, solid, { x, y, radius: (size / 2) * unfold }, turnOf(seed, work, unfold, now), {
      color,
      alpha: clamp01(shown * unfold * colors.wireBoost),
      width: Math.max(0.8, size * 0.048),
    });
    // Its core: a small light that work feeds.
    brush.fillStyle = rgba(colors.isLight ? color : mixRgb(color, WHITE, 0.45), shown * unfold * 0.9);
    dot(brush, x, y, size * lerp(0.045, 0.075, work));
  }
  drawWait(brush, crewmate, { x, y, size }, colors, now);
}

interface Turn {
  readonly yaw: number;
  readonly pitch: number;
}

function turnOf(seed: number, work: number, unfold: number, now: number): Turn {
  const seconds = now / 1000;
  return {
    yaw:
      seed + SPIN_RAD_PER_S * seconds + WORK_SWING * work * Math.sin(seconds * 1.9 + seed) + (1 - unfold) * 4,
    pitch: 0.42 + 0.22 * Math.sin(seconds * 0.45 + seed * 2),
  };
}

function drawSolid(
  brush: Brush,
  { points, edges }: Solid,
  { x, y, radius }: { readonly x: number; readonly y: number; readonly radius: number },
  { yaw, pitch }: Turn,
  { color, alpha, width }: { readonly color: Rgb; readonly alpha: number; readonly width: number },
): void {
  const [sinYaw, cosYaw] = [Math.sin(yaw), Math.cos(yaw)];
  const [sinPitch, cosPitch] = [Math.sin(pitch), Math.cos(pitch)];
  const placed = points.map((point) => {
    const across = point.x * cosYaw + point.z * sinYaw;
    const deep = point.z * cosYaw - point.x * sinYaw;
    return {
      x: x + across * radius,
      y: y + (point.y * cosPitch - deep * sinPitch) * radius,
      z: point.y * sinPitch + deep * cosPitch,
    };
  });
  brush.lineWidth = width;
  brush.lineCap = 'round';
  // Far wires first and fainter: two strokes for all of them, however many there are.
  for (const isNear of [false, true]) {
    brush.strokeStyle = rgba(color, alpha * (isNear ? 0.95 : 0.38));
    brush.beginPath();
    for (const [one, other] of edges) {
      const [from, to] = [placed[one], placed[other]];
      if (!from || !to || from.z + to.z > 0.02 !== isNear) continue;
      brush.moveTo(from.x, from.y);
      brush.lineTo(to.x, to.y);
    }
    brush.stroke();
  }
}

/** What a crewmate wears while it waits on checks: a ring of its own, or the gate of a batch. */
function drawWait(
  brush: Brush,
  { wait, job = 0, batch, batchTurn = 0, alpha, unfold }: CrewmateFrame,
  { x, y, size }: { readonly x: number; readonly y: number; readonly size: number },
  colors: CrewColors,
  now: number,
): void {
  const strength = wait * (1 - job) * alpha * unfold;
  if (!(strength > 0.01)) return;
  brush.lineCap = 'round';
  brush.lineWidth = BATCH_GATE.line;
  brush.strokeStyle = rgba(colors.accent, BATCH_GATE.alpha * strength);
  const radius = size * BATCH_GATE.ring;
  if (batch) {
    const half = (BATCH_GATE.arcDeg / 2) * (Math.PI / 180);
    for (const middle of [batchTurn, batchTurn + Math.PI]) {
      brush.beginPath();
      brush.arc(x, y, radius, middle - half, middle + half);
      brush.stroke();
    }
    return;
  }
  // One point after the other lights up, as checks do.
  const points = 12;
  const lit = (now / 140) % points;
  for (let index = 0; index < points; index++) {
    const behind = (lit - index + points) % points;
    brush.fillStyle = rgba(colors.accent, strength * lerp(0.85, 0.22, clamp01(behind / 7)));
    const angle = (index / points) * 2 * Math.PI;
    dot(brush, x + Math.cos(angle) * radius, y + Math.sin(angle) * radius, Math.max(0.7, size * 0.032));
  }
}

function dot(brush: Brush, x: number, y: number, radius: number): void {
  brush.beginPath();
  brush.arc(x, y, Math.max(0, radius), 0, 2 * Math.PI);
  brush.fill();
}

/** Each crewmate turns in its own time. */
export function seedOf(id: string): number {
  let seed = 7;
  for (let index = 0; index < id.length; index++) seed = (seed * 31 + id.charCodeAt(index)) % 6283;
  return seed / 1000;
}
