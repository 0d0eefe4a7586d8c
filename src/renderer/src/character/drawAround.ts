/*
 * Draws the effects near the figure in two passes, so that the figure can be painted between them.
 * The pass with `behind` draws the far halves of the belts and the spark while it is on its far
 * way; the other draws the near halves and everything that has no far side. All positions are
 * relative to the brush's origin and scale with `radius`. Strokes and fills set their own colours,
 * but the round line cap is left on the brush.
 */
import type { CinchFrame } from '../../../shared/stage/cinch.ts';
import { cinchMotes } from '../../../shared/stage/cinch.ts';
import { CLIP_MS, JUGGLE_TURN } from '../../../shared/stage/clipPose.ts';
import { mixRgb, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { arch, clamp01, lerp, plateau } from '../../../shared/stage/curves.ts';
import type { MachineSnapshot } from '../../../shared/stage/machineSnapshot.ts';
import { noticeFrame } from '../../../shared/stage/noticeFrame.ts';
import { sendoffFrame } from '../../../shared/stage/sendoffFrame.ts';
import { drawSparkles } from './drawSparkles.ts';
import type { Brush, StageLook } from './runDrawing.ts';

/** What decorates the figure beside its own motions. */
export interface Decorations {
  /** Its conversation is being shortened. */
  readonly cinch?: CinchFrame | null;
  /** Milliseconds since news arrived. */
  readonly noticeMs?: number;
}

/** Draws what happens close around the figure. The half of a ring that lies behind it comes with `behind`. */
export function drawAround(
  brush: Brush,
  snapshot: MachineSnapshot,
  { cinch, noticeMs }: Decorations,
  radius: number,
  { colors }: StageLook,
  behind: boolean,
): void {
  const star = colors.isLight ? colors.accent : mixRgb(colors.accent, [255, 255, 255], 0.6);
  // Below a radius of 40 the floor of 0.8 holds, so that lines in a small picture don't vanish.
  const line = Math.max(0.8, radius * 0.02);
  brush.lineCap = 'round';
  if (cinch) drawCinch(brush, cinch, radius, line, colors.accent, star, behind);
  drawJuggled(brush, snapshot, radius, star, behind);
  if (behind) return;

  // Zero is a real age, that of news just arrived, so a missing one becomes -1 instead.
  const { strength, spread } = noticeFrame(noticeMs ?? -1);
  if (strength > 0) {
    brush.strokeStyle = rgba(colors.accent, strength * 0.9);
    // The ring thins as it widens: three lines thick at spread 0, one at spread 1.
    brush.lineWidth = line * (1 + 2 * (1 - spread));
    brush.beginPath();
    brush.arc(0, 0, radius * lerp(0.7, 1.78, spread), 0, 2 * Math.PI);
    brush.stroke();
  }
  const { sendoff, clip, clipMs } = snapshot;
  const { glow } = sendoffFrame(sendoff?.ms ?? -1);
  if (sendoff && glow > 0) {
    // A crescent of light on the side that the crewmate leaves from.
    const angle = Math.atan2(sendoff.dy, sendoff.dx);
    brush.strokeStyle = rgba(colors.hot, glow * 0.85);
    brush.lineWidth = line * 1.8;
    brush.beginPath();
    // The crescent shrinks toward its middle as the glow fades, from 0.42 radians on either side
    // at full glow.
    brush.arc(0, 0, radius * 1.32, angle - 0.42 * glow, angle + 0.42 * glow);
    brush.stroke();
  }
  // The division by 0.8 brings the sparkles to their end when four fifths of the clip have passed.
  if (clip === 'burst') drawSparkles(brush, 0, 0, clipMs / CLIP_MS.burst / 0.8, radius * 1.7, colors.hot);
}

const BELTS = [
  { tilt: -0.34, squash: 0.3 },
  { tilt: 0.3, squash: 0.26 },
] as const;

/** Two belts of light lie down around it, and what was said flies in to be kept small. */
function drawCinch(
  brush: Brush,
  cinch: CinchFrame,
  radius: number,
  line: number,
  accent: Rgb,
  star: Rgb,
  behind: boolean,
): void {
  const { motes, arrival } = cinchMotes(cinch);
  const reach = radius * lerp(1.12, 1.72, cinch.lift) * (1 - 0.03 * arrival);
  for (const [index, { tilt, squash }] of BELTS.entries()) {
    // The second belt sways against the first, by at most 0.06 radians each.
    const turn = cinch.holdS * 0.5 * (index ? -1 : 1);
    brush.strokeStyle = rgba(accent, cinch.vis * (behind ? 0.4 : 0.9) * (0.75 + 0.25 * arrival));
    brush.lineWidth = line * (1 + arrival * 0.6);
    brush.beginPath();
    // Canvas angles run clockwise from the right, so π to 2π is the upper half, taken as the far
    // one.
    brush.ellipse(
      0,
      0,
      reach,
      reach * squash,
      tilt + 0.06 * Math.sin(turn),
      behind ? Math.PI : 0,
      behind ? 2 * Math.PI : Math.PI,
    );
    brush.stroke();
  }
  if (behind) return;
  for (const { slot, u } of motes) {
    const place = (t: number) => {
      const angle = slot * 0.9 + t * 1.7;
      const far = radius * lerp(1.8, 0.3, t ** 1.5);
      return { x: Math.cos(angle) * far, y: Math.sin(angle) * far * 0.86 };
    };
    // The tail trails by 0.09 but stops at 0: a negative number to the power of 1.5 is NaN, and
    // the stroke would be lost.
    const [head, tail] = [place(u), place(Math.max(0, u - 0.09))];
    brush.strokeStyle = rgba(star, arch(u) ** 0.5 * cinch.vis * 0.9);
    brush.lineWidth = line * 1.3;
    brush.beginPath();
    brush.moveTo(tail.x, tail.y);
    brush.lineTo(head.x, head.y);
    brush.stroke();
  }
}

/** The spark that it plays with: behind the figure on its far way, before it on the near one. */
function drawJuggled(
  brush: Brush,
  { clip, clipMs }: MachineSnapshot,
  radius: number,
  star: Rgb,
  behind: boolean,
): void {
  if (clip !== 'juggle') return;
  const seen = plateau(clipMs / CLIP_MS.juggle, 0.03, 0.95, 0.05);
  const place = (ms: number) => {
    const angle = (ms / 1000) * JUGGLE_TURN;
    const far = radius * 1.42;
    return { x: Math.cos(angle) * far, y: Math.sin(angle) * far * 0.62, isFar: Math.sin(angle) < 0 };
  };
  // The head alone decides for the whole trail, so exactly one of the two passes draws it.
  if (place(clipMs).isFar !== behind) return;
  for (let index = 0; index < 12; index++) {
    // Twelve dots lie 26 ms apart, the last 286 ms behind the head. Dot 6 has a fade of 0.5, which
    // gives it 0.125 of the head's strength and a radius of 0.015.
    const { x, y } = place(clipMs - index * 26);
    const fade = 1 - index / 12;
    brush.fillStyle = rgba(star, clamp01(seen * fade ** 2 * (index ? 0.5 : 1)));
    brush.beginPath();
    brush.arc(
      x,
      y,
      radius * (index ? 0.03 * fade : 0.05 + 0.008 * arch((clipMs % 400) / 400)),
      0,
      2 * Math.PI,
    );
    brush.fill();
  }
}
