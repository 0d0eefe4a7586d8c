/*
 * Draws the small strokes that go with a reply's motion, chosen by emote from a table of
 * functions. The entry point turns elapsed time into a share `u` of the emote's length, prepares
 * the brush and restores it afterwards. Each garnish derives its shape from `u` alone, with no
 * state kept between frames, so any moment can be drawn by itself. Points that should move with
 * the figure go through `env.pose`; the small helpers at the end do the stroking and filling.
 */
import { type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { arch, clamp01, easeOut, plateau, smooth } from '../../../shared/stage/curves.ts';
import { EMOTE_MS } from '../../../shared/stage/emotePose.ts';
import type { ReplyEmote } from '../../../shared/words/emotes.ts';
import { drawSparkles } from './drawSparkles.ts';
import type { Brush } from './runDrawing.ts';

interface Place {
  readonly x: number;
  readonly y: number;
}

/** What a reply's few strokes beside the figure are placed by. */
export interface ReplyGarnishEnv {
  readonly canvas: Brush;
  readonly emote: ReplyEmote;
  /** Milliseconds since the reply began. */
  readonly et: number;
  readonly c: Place;
  /** The figure's radius. */
  readonly R: number;
  readonly size: number;
  /** The colour that it shares with the figure's light, and the warm one for what is meant warmly. */
  readonly col: Rgb;
  readonly warm: Rgb;
  /** Where the eyes were drawn, with their radius. */
  readonly eyes: readonly [left: Place, right: Place];
  readonly eyeR: number;
  /** Maps a point in the figure's radii through this frame's pose. */
  readonly pose: (x: number, y: number) => Place;
}

/** Draws what goes with a reply's motion: line art alone. */
export function drawReplyGarnish(env: ReplyGarnishEnv): void {
  const u = env.et / EMOTE_MS[env.emote];
  // Both ends draw nothing, and written this way the test also turns away NaN, which fails every
  // comparison.
  if (!(u > 0 && u < 1)) return;
  const { canvas } = env;
  // Some garnishes multiply the line width in place, and the restore keeps that from reaching
  // later drawing.
  canvas.save();
  canvas.lineCap = 'round';
  canvas.lineJoin = 'round';
  canvas.lineWidth = Math.max(1, env.R * 0.026);
  GARNISHES[env.emote](env, u);
  canvas.restore();
}

/**
 * The type demands a garnish for each emote, so a new one does not compile until it has an entry
 * here.
 */
const GARNISHES: Readonly<Record<ReplyEmote, (env: ReplyGarnishEnv, u: number) => void>> = {
  nod(env, u) {
    // Two beats for two nods: the first spans `u` from 0 to 0.4, the second from 0.42 to 0.78.
    const alpha = arch(u / 0.4) + arch((u - 0.42) / 0.36);
    for (const side of [-1, 1]) {
      line(env, alpha * 0.8, [
        env.pose(side * 0.98, 0.72),
        env.pose(side * 0.92, 0.86),
        env.pose(side * 0.8, 0.97),
      ]);
    }
  },
  /** A note that it takes in. */
  tuck(env, u) {
    const flown = smooth(u / 0.46);
    const note = between(env.pose(1.25, -1.15), env.pose(0, 0.02), flown);
    // The note shrinks on its way in, from a half side of 0.2 radii to 0.056 when `flown` is 1.
    const half = env.R * 0.2 * (1 - 0.72 * flown);
    const alpha = plateau(u, 0, 0.46, 0.1, 0.1);
    const at = (x: number, y: number) => ({ x: note.x + x * half, y: note.y + y * half });
    line(env, alpha, [at(-0.8, -1), at(0.8, -1), at(0.8, 1), at(-0.8, 1), at(-0.8, -1)]);
    for (const [y, end] of [
      [-0.4, 0.4],
      [0.05, 0.4],
      [0.5, 0.05],
    ] as const) {
      line(env, alpha * 0.8, [at(-0.4, y), at(end, y)]);
    }
    // The ring waits until the note has landed at 0.46: before that its alpha is 0, and `ring`
    // returns early.
    ring(
      env,
      env.pose(0, 0),
      env.R * (0.4 + 0.9 * easeOut((u - 0.46) / 0.4)),
      0.6 * (1 - smooth((u - 0.46) / 0.4)) * (u > 0.46 ? 1 : 0),
    );
  },
  tick(env, u) {
    const [start, turn, end] = [env.pose(0.84, -0.96), env.pose(1.0, -0.8), env.pose(1.36, -1.24)];
    const drawn = easeOut((u - 0.08) / 0.3);
    const alpha = plateau(u, 0.08, 1, 0.02, 0.18);
    // The short leg takes the first 35 percent of the drawing and the long leg the rest. At
    // `drawn` 0.675 the short leg is whole and the long one half done.
    const first = clamp01(drawn / 0.35);
    const then = clamp01((drawn - 0.35) / 0.65);
    env.canvas.lineWidth *= 1.7;
    line(env, alpha, [start, between(start, turn, first), ...(then > 0 ? [between(turn, end, then)] : [])]);
    drawSparkles(env.canvas, env.c.x, env.c.y, (u - 0.16) / 0.6, env.R * 1.62, env.col);
  },
  /** A short line leaves the brow, and flashes at its end. */
  salute(env, u) {
    const brow = { x: env.eyes[1].x + env.eyeR * 0.4, y: env.eyes[1].y - env.eyeR * 1.9 };
    const far = env.pose(1.28, -1.02);
    // The front end travels from 0.12 to 0.32, and the back end leaves only at 0.4. So the line
    // grows, stands a moment, then runs out into the star.
    const [from, to] = [easeOut((u - 0.4) / 0.25), easeOut((u - 0.12) / 0.2)];
    if (from < 1) line(env, 0.95, [between(brow, far, from), between(brow, far, to)]);
    star(env, far, env.R * 0.2 * arch((u - 0.3) / 0.5), env.col, arch((u - 0.3) / 0.5));
  },
  wave(env, u) {
    const swing = Math.sin(u * 22) * 0.34;
    const shoulder = env.pose(0.86, -0.5);
    const alpha = plateau(u, 0.04, 0.95, 0.1);
    const reach = env.R * 0.62;
    // Angle 0 points straight up and grows clockwise, because sine gives x and the negated cosine
    // gives y.
    const at = (angle: number, far: number) => ({
      x: shoulder.x + Math.sin(angle) * reach * far,
      y: shoulder.y - Math.cos(angle) * reach * far,
    });
    const angle = 0.55 + swing;
    line(env, alpha * 0.75, [at(angle, 0.2), at(angle, 0.82)]);
    star(env, at(angle, 1), env.R * 0.13, env.col, alpha);
    // These arcs are placed from the resting angle 0.55 and don't swing. They begin 0.5 away from
    // it, outside the swing of 0.34.
    for (const far of [0.86, 1.08]) {
      line(
        env,
        alpha * 0.4,
        [0.5, 0.62, 0.74].map((more) => at(0.55 + more, far)),
      );
      line(
        env,
        alpha * 0.4,
        [0.5, 0.62, 0.74].map((more) => at(0.55 - more, far)),
      );
    }
  },
  bow(env, u) {
    const open = plateau(u, 0.1, 0.9, 0.2);
    // Taken from `c` and not through `pose`, so this line doesn't follow the pose as the figure
    // bows.
    const y = env.c.y + env.R * 1.36;
    line(env, open * 0.6, [
      { x: env.c.x - env.R * 0.7 * open, y },
      { x: env.c.x + env.R * 0.7 * open, y },
    ]);
  },
  cheer(env, u) {
    drawSparkles(env.canvas, env.c.x, env.c.y, (u - 0.1) / 0.5, env.R * 1.7, env.col);
    // The warm burst starts at 0.34, while the first still runs until 0.6.
    drawSparkles(env.canvas, env.c.x, env.c.y, (u - 0.34) / 0.55, env.R * 1.5, env.warm);
  },
  wink(env, u) {
    // The second eye is also the one that `drawFace` closes for a wink.
    const [, eye] = env.eyes;
    const shine = arch((u - 0.28) / 0.5);
    star(env, { x: eye.x + env.eyeR * 2.6, y: eye.y - env.eyeR * 2.2 }, env.R * 0.19 * shine, env.col, shine);
  },
  ponder(env, u) {
    for (const index of [0, 1, 2]) {
      // The dots appear one after another, at 0.14, 0.28 and 0.42, and each is larger than the
      // last. All leave by the same end, 0.93.
      const shown = plateau(u, 0.14 + index * 0.14, 0.93, 0.07);
      const bob = Math.sin(u * 16 - index * 0.9) * 0.025;
      const { x, y } = env.pose(0.78 + index * 0.2, -0.94 - index * 0.14 + bob);
      env.canvas.fillStyle = rgba(env.col, 0.9 * shown);
      env.canvas.beginPath();
      env.canvas.arc(x, y, env.R * (0.034 + index * 0.018) * shown, 0, 2 * Math.PI);
      env.canvas.fill();
    }
  },
  shrug(env, u) {
    const lift = plateau(u, 0.1, 0.7, 0.14);
    for (const side of [-1, 1]) {
      line(env, lift * 0.85, [
        env.pose(side * 1.06, 0.34 - 0.2 * lift),
        env.pose(side * 1.24, 0.2 - 0.3 * lift),
        env.pose(side * 1.42, 0.34 - 0.2 * lift),
      ]);
    }
  },
  thanks(env, u) {
    const rise = easeOut(u);
    const { x, y } = env.pose(1.04, -0.62 - 0.5 * rise);
    // The heart reaches full size at a quarter of the time, and beats by a tenth around it.
    heart(
      env,
      { x, y },
      env.R * 0.17 * smooth(u * 4) * (1 + 0.1 * Math.sin(u * 26)),
      plateau(u, 0.04, 0.98, 0.1, 0.3),
    );
  },
  laugh(env, u) {
    // The flicker never falls below 0.45 of the strength, so the lines pulse without going out.
    const alpha = plateau(u, 0.04, 0.85, 0.08, 0.25) * (0.45 + 0.55 * Math.abs(Math.sin(u * 19)));
    for (const side of [-1, 1]) {
      for (const [near, far, y] of [
        [1.06, 1.26, -0.5],
        [1.12, 1.36, -0.16],
        [1.06, 1.26, 0.18],
      ] as const) {
        // The outer ends have their height stretched more than the inner ones, which fans the
        // lines out: -0.5 runs from -0.45 to -0.625.
        line(env, alpha * 0.85, [env.pose(side * near, y * 0.9), env.pose(side * far, y * 1.25)]);
      }
    }
  },
};

function line({ canvas, col }: ReplyGarnishEnv, alpha: number, places: readonly Place[]): void {
  canvas.strokeStyle = rgba(col, clamp01(alpha));
  canvas.beginPath();
  // On an empty path the first `lineTo` acts as a `moveTo`, so the first place needs no case of
  // its own.
  for (const { x, y } of places) canvas.lineTo(x, y);
  canvas.stroke();
}

function ring({ canvas, col }: ReplyGarnishEnv, { x, y }: Place, radius: number, alpha: number): void {
  if (alpha <= 0) return;
  canvas.strokeStyle = rgba(col, clamp01(alpha));
  canvas.beginPath();
  canvas.arc(x, y, radius, 0, 2 * Math.PI);
  canvas.stroke();
}

/** A star of four points. */
function star({ canvas }: ReplyGarnishEnv, { x, y }: Place, radius: number, color: Rgb, alpha: number): void {
  if (radius <= 0) return;
  canvas.fillStyle = rgba(color, clamp01(alpha));
  canvas.beginPath();
  for (let index = 0; index < 4; index++) {
    const [cos, sin] = [Math.cos((index * Math.PI) / 2), Math.sin((index * Math.PI) / 2)];
    if (index === 0) canvas.moveTo(x + radius, y);
    // Each curve runs to the next tip, a quarter turn on, and its control point in the middle
    // pulls the side inward. The fourth ends where the first began.
    canvas.quadraticCurveTo(x, y, x - sin * radius, y + cos * radius);
  }
  canvas.fill();
}

function heart({ canvas, warm }: ReplyGarnishEnv, { x, y }: Place, radius: number, alpha: number): void {
  canvas.strokeStyle = rgba(warm, clamp01(alpha));
  canvas.lineWidth *= 1.3;
  canvas.beginPath();
  canvas.moveTo(x, y + radius);
  for (const side of [-1, 1]) {
    // Both halves start at the foot and end in the notch, so the two sides mirror each other.
    canvas.moveTo(x, y + radius);
    canvas.bezierCurveTo(
      x + side * radius * 1.5,
      y - radius * 0.1,
      x + side * radius * 0.75,
      y - radius * 1.25,
      x,
      y - radius * 0.35,
    );
  }
  canvas.stroke();
}

function between(from: Place, to: Place, t: number): Place {
  return { x: from.x + (to.x - from.x) * t, y: from.y + (to.y - from.y) * t };
}
