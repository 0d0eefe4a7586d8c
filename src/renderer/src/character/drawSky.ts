/*
 * Paints one frame of the sky behind the steerwright, with the figure's middle as origin. The
 * entry function works out the piece's progress and the starlight colour, hands them on in one
 * bundle, and runs either the meteors or the single painter listed for the fidget. Nothing is
 * remembered between frames: the painters work out every position anew from the given moment or
 * meteor frame, so the same input gives the same picture. Erasing counts as much as drawing here,
 * so the order of steps matters, and the words are cleared last of all.
 */
import { FIDGET_DURATION_MS } from '../../../shared/stage/clips.ts';
import { mixRgb, type Rgb, rgba } from '../../../shared/stage/colors.ts';
import { arch, clamp01, easeOut, lerp, plateau, smooth } from '../../../shared/stage/curves.ts';
import { twinkleOf } from '../../../shared/stage/sky/fixedStars.ts';
import { flightsOf, type MeteorFrame } from '../../../shared/stage/sky/meteors.ts';
import type { SkyFidget, SkyMoment } from '../../../shared/stage/sky/stageSky.ts';
import { WARP_STARS } from '../../../shared/stage/sky/starField.ts';
import { SN_RAYS, SN_SCHEDULE, SN_SHARDS, SN_SPARKS } from '../../../shared/stage/sky/supernova.ts';
import {
  type StarStreak,
  starsAhead,
  starsAside,
  travelAt,
  warpSpeed,
} from '../../../shared/stage/sky/warp.ts';
import { layLight } from './layLight.ts';
import type { Brush, StageLook } from './runDrawing.ts';

/** Where the sky is drawn: a canvas of the page's pixels, with the steerwright somewhere in it. */
export interface SkyPlace {
  readonly width: number;
  readonly height: number;
  /** The steerwright's middle and radius. */
  readonly x: number;
  readonly y: number;
  readonly radius: number;
  /** Boxes of words, each by its middle: the sky fades around them. */
  readonly words?: readonly {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  }[];
}

interface SkyBrush extends SkyPlace {
  readonly brush: Brush;
  readonly look: StageLook;
  readonly moment: SkyMoment;
  /** How far the piece has come, from 0 to 1. */
  readonly u: number;
  /** The colour of starlight. */
  readonly star: Rgb;
}

/** Draws what a piece of the steerwright's does to the sky behind it, on a cleared canvas. */
export function drawSky(
  brush: Brush,
  place: SkyPlace,
  moment: SkyMoment,
  look: StageLook,
  meteors?: MeteorFrame,
): void {
  const { colors } = look;
  // Starlight leans toward dark blue on a light ground and toward white on a dark one, so that it
  // stands out from either.
  const star = colors.isLight
    ? mixRgb(colors.accent, [20, 40, 70], 0.35)
    : mixRgb(colors.accent, [255, 255, 255], 0.7);
  brush.save();
  brush.translate(place.x, place.y);
  brush.lineCap = 'round';
  const u = moment.et / FIDGET_DURATION_MS[moment.fidget];
  const sky: SkyBrush = { ...place, brush, look, moment, u, star };
  // A meteor frame takes the place of the fidget's own painter, so the two are not drawn together.
  // A fidget without an entry in the table draws nothing.
  if (meteors) drawMeteors(sky, meteors);
  else SKIES[moment.fidget]?.(sky);
  brush.restore();
  // Comes after the restore because the boxes of words are measured from the canvas's corner, not
  // from the figure's middle.
  keepLegible(brush, place);
}

function keepLegible(brush: Brush, { words = [] }: SkyPlace): void {
  for (const { x, y, width, height } of words) {
    // A box without width or height would flatten the scale below to nothing, so it is passed
    // over.
    if (width === 0 || height === 0) continue;
    brush.save();
    brush.globalCompositeOperation = 'destination-out';
    brush.translate(x, y);
    // Stretches a unit circle into an ellipse around the words. A box of 200 by 40 is cleared up
    // to 132 to each side and 38 up and down, with the full 90 percent taken away in the inner
    // half of that.
    brush.scale(width * 0.66, height * 0.95);
    const fade = brush.createRadialGradient(0, 0, 0.5, 0, 0, 1);
    fade.addColorStop(0, 'rgba(0, 0, 0, 0.9)');
    fade.addColorStop(1, 'rgba(0, 0, 0, 0)');
    brush.fillStyle = fade;
    brush.fillRect(-1, -1, 2, 2);
    brush.restore();
  }
}

const SKIES: Partial<Readonly<Record<SkyFidget, (sky: SkyBrush) => void>>> = {
  orion: drawNight,
  dipper: drawNight,
  // The middle is cleared last, since erasing touches only what is already on the canvas.
  warp: (sky) => {
    drawStreaks(sky, starsAhead(sky.u));
    drawTunnel(sky);
    clearMiddle(sky, 1.5, 0.9);
  },
  cruise: (sky) => {
    drawStreaks(sky, starsAside(sky.u));
    clearMiddle(sky, 1.35, 0.85);
  },
  blackhole: drawBlackHole,
  supernova: drawSupernova,
};

/** A few far stars, so that the figure of the sky stands among others. */
function drawNight({ brush, star, moment, u, width, height }: SkyBrush): void {
  const seen = plateau(u, 0.03, 0.97, 0.16) * moment.release;
  // The index sets each star's own twinkle, so the order of the list has to stay the same from
  // frame to frame.
  for (const [index, [x, y, near]] of WARP_STARS.side.slice(0, 150).entries()) {
    const twinkle = 1 + 2.4 * twinkleOf(index * 0.37, moment.et, false);
    brush.fillStyle = rgba(star, clamp01(seen * near * 0.55 * twinkle));
    const size = 0.5 + near * 0.7;
    // Positions count in half widths and half heights from the figure, so the field moves along
    // with a figure that stands off centre.
    brush.fillRect((x * width) / 2 - size / 2, (y * height) / 2 - size / 2, size, size);
  }
}

function drawStreaks(
  { brush, star, moment, width, height, look }: SkyBrush,
  streaks: readonly StarStreak[],
): void {
  // Half the diagonal turns the streaks' unit positions into pixels: a canvas of 600 by 800 gives
  // 500.
  const reach = Math.hypot(width, height) / 2;
  const boost = look.colors.isLight ? 0.7 : 0.9;
  for (const { from, to, light } of streaks) {
    const alpha = light * moment.release * boost;
    if (alpha < 0.02) continue;
    brush.strokeStyle = rgba(star, clamp01(alpha));
    brush.lineWidth = 0.6 + light * 1.1;
    brush.beginPath();
    brush.moveTo(from.x * reach, from.y * reach);
    brush.lineTo(to.x * reach, to.y * reach);
    brush.stroke();
  }
}

/** Takes the sky away where the figure stands, which is made of glass. */
function clearMiddle({ brush, radius }: SkyBrush, reach: number, share: number): void {
  // Full strength holds up to 0.6 radii and is gone at the given reach. With a reach of 1.5 and a
  // share of 0.9, about half of the light is taken away at the figure's edge.
  const hole = brush.createRadialGradient(0, 0, radius * 0.6, 0, 0, radius * reach);
  hole.addColorStop(0, `rgba(0, 0, 0, ${share})`);
  hole.addColorStop(1, 'rgba(0, 0, 0, 0)');
  brush.globalCompositeOperation = 'destination-out';
  brush.fillStyle = hole;
  brush.beginPath();
  brush.arc(0, 0, radius * reach, 0, 2 * Math.PI);
  brush.fill();
  // Set back by hand, as nothing is saved here: whatever is drawn next would otherwise erase too.
  brush.globalCompositeOperation = 'source-over';
}

/** Light that rushes past close to the figure. */
function drawTunnel({ brush, look, moment, u, radius }: SkyBrush): void {
  const [travel, speed] = [travelAt(u), warpSpeed(u)];
  brush.lineWidth = 1.2;
  for (const [along, angle, light] of WARP_STARS.inner) {
    // The remainder sends a line that has flown out back to the figure: 0.7 along with a travel of
    // 0.5 gives 1.5, so it stands at 0.5, which is about 2.2 radii out. Speed sets both length and
    // brightness, so at zero nothing shows.
    const far = (along + travel * 1.6) % 1;
    const [from, to] = [
      radius * lerp(1.25, 4.2, far ** 1.6),
      radius * lerp(1.25, 4.2, Math.min(1, far + 0.2 * speed) ** 1.6),
    ];
    brush.strokeStyle = rgba(look.colors.accent, clamp01(arch(far) * light * speed * 0.55 * moment.release));
    brush.beginPath();
    brush.moveTo(Math.cos(angle) * from, Math.sin(angle) * from);
    brush.lineTo(Math.cos(angle) * to, Math.sin(angle) * to);
    brush.stroke();
  }
}

function drawMeteors({ brush, star, look, moment }: SkyBrush, frame: MeteorFrame): void {
  const { colors } = look;
  for (const { head, tail, light, size } of flightsOf(frame)) {
    const alpha = clamp01(light * frame.release * moment.release);
    const glow = brush.createLinearGradient(tail.x, tail.y, head.x, head.y);
    glow.addColorStop(0, rgba(colors.accent, 0));
    glow.addColorStop(0.7, rgba(colors.accent, alpha * 0.5));
    glow.addColorStop(1, rgba(star, alpha));
    brush.strokeStyle = glow;
    brush.lineWidth = 1.5 * size;
    brush.beginPath();
    brush.moveTo(tail.x, tail.y);
    brush.lineTo(head.x, head.y);
    brush.stroke();
    // The lights lie over each other at one head, the small starlit one brightest. A size of 2.5
    // gives reaches of 30 and 10, and 65 for the hot one that only large meteors get.
    layLight(brush, head, 12 * size, colors.accent, alpha * 0.8);
    layLight(brush, head, 4 * size, star, alpha);
    if (size > 2) layLight(brush, head, 26 * size, colors.hot, alpha * 0.35);
  }
}

const DISC = 150;
/** The radius of the hole, in the figure's. */
const HORIZON = 0.8;

/** Light goes round the middle in a tilted disc, the faster the nearer, until it falls in. */
function drawBlackHole(sky: SkyBrush): void {
  const { brush, look, moment, u, radius, star } = sky;
  const { colors } = look;
  const k = plateau(u, 0, 1, 0.1, 0.16) * moment.release;
  if (k <= 0) return;
  // The far half goes first so that the hole can erase it. The near half is drawn last and so
  // passes unharmed in front of the hole.
  drawDisc(sky, k, true);
  // What is behind the hole can't be seen through it.
  brush.globalCompositeOperation = 'destination-out';
  // Only the opacity counts when erasing, not the colour. While k is below 1, some of the far half
  // still shows through.
  brush.fillStyle = rgba(star, k);
  brush.beginPath();
  brush.arc(0, 0, radius * HORIZON, 0, 2 * Math.PI);
  brush.fill();
  brush.globalCompositeOperation = 'source-over';
  // The light of the disc's far side, bent over the top of the hole.
  for (const [far, width, alpha] of [
    [HORIZON, 1.8, 0.85],
    [HORIZON + 0.05, 4, 0.25],
    [HORIZON + 0.12, 8, 0.09],
  ] as const) {
    brush.strokeStyle = rgba(mixRgb(colors.hot, star, 0.35), alpha * k);
    brush.lineWidth = width;
    brush.beginPath();
    brush.arc(0, 0, radius * far, 0, 2 * Math.PI);
    brush.stroke();
  }
  drawDisc(sky, k, false);
}

/** The half of the disc that lies behind the hole, or the one before it. */
function drawDisc({ brush, look, moment, radius }: SkyBrush, k: number, behind: boolean): void {
  const { colors } = look;
  const seconds = moment.et / 1000;
  brush.save();
  brush.rotate(-0.32);
  for (let index = 0; index < DISC; index++) {
    const share = (index + 0.5) / DISC;
    // Falls inward over the whole piece, and begins anew outside.
    const fall = (share + seconds * 0.05) % 1;
    const far = radius * lerp(3.9, 0.95, fall ** 0.8);
    // Nearer light runs faster: 2.6 at one radius, but about 0.39 at the outer edge of 3.9 radii.
    // The same pace also lengthens the arc below.
    const pace = 2.6 * (radius / far) ** 1.4;
    const angle = index * 2.399 + seconds * pace * 2.2;
    // The canvas counts downward, so a negative sine is the upper half, which passes for the far
    // side. Each arc is sorted by its leading end and is drawn in just one of the two passes.
    if (Math.sin(angle) < 0 !== behind) continue;
    const length = (0.25 + 0.5 * pace * k) * 0.5;
    const heat = clamp01((fall - 0.35) * 1.9);
    const color = mixRgb(colors.accent, colors.hot, smooth(heat * 2 - 0.5));
    const light = k * arch(clamp01(fall * 1.02)) ** 0.5 * (behind ? 0.5 : 0.9);
    brush.strokeStyle = rgba(
      colors.isLight ? color : mixRgb(color, [255, 255, 255], heat * 0.25),
      clamp01(light),
    );
    brush.lineWidth = lerp(0.8, 2, fall);
    brush.beginPath();
    // The angle grows with time, so the arc trails behind its leading end.
    brush.ellipse(0, 0, far, far * 0.3, 0, angle - length, angle);
    brush.stroke();
  }
  brush.restore();
}

function drawSupernova(sky: SkyBrush): void {
  const { brush, look, moment, radius, star, width, height } = sky;
  const { colors } = look;
  const { et, release } = moment;
  const reach = Math.min(width, height) * 0.62;
  const since = et - SN_SCHEDULE.burst;
  // Before the burst the sparks fall in and the function returns, so the steps further down can
  // count on a time that is not negative.
  if (since < 0) {
    // It draws all the light around it in.
    const k = et / SN_SCHEDULE.burst;
    for (const { a, f, near, size, alpha } of SN_SPARKS) {
      // Sparks arrive one after another: with a near of 0 two thirds of the way to the burst, with
      // a near of 1 starting at one third and arriving just at the burst.
      const come = clamp01(k * 1.5 - near * 0.5);
      const far = lerp(reach * f, radius * 0.2, come ** 2);
      const tail = far + 26 * come;
      brush.strokeStyle = rgba(star, alpha * arch(come) * 0.8 * release);
      brush.lineWidth = size * 0.8;
      brush.beginPath();
      brush.moveTo(Math.cos(a) * tail, Math.sin(a) * tail);
      brush.lineTo(Math.cos(a) * far, Math.sin(a) * far);
      brush.stroke();
    }
    return;
  }
  const out = easeOut(since / 2600);
  // Holds for the first 500 ms after the burst and has run out at 4100; sparks, shards and the
  // wide glow share it.
  const fade = (1 - smooth((since - 500) / 3600)) * release;
  const flash = smooth(since / 60) * (1 - smooth(since / 900)) * release;
  layLight(
    brush,
    { x: 0, y: 0 },
    reach * (0.35 + 0.75 * easeOut(since / 700)),
    mixRgb(colors.hot, [255, 255, 255], 0.45),
    flash * (colors.isLight ? 0.5 : 0.8),
  );
  layLight(brush, { x: 0, y: 0 }, reach * 0.9 * out, colors.accent, 0.22 * fade);

  for (const { a, len, alpha, width: wide } of SN_RAYS) {
    const shown = plateau(since, 0, 1300, 90, 1100) * release;
    const [from, to] = [
      radius * 0.7 + reach * 0.5 * easeOut(since / 1300),
      radius + reach * len * easeOut(since / 800),
    ];
    // The inner end goes on moving after the outer one has stopped, and can overtake it. With a
    // radius of 100, a reach of 500 and a len of 0.4, they would end at 320 and 300, so the ray is
    // dropped.
    if (to <= from) continue;
    brush.strokeStyle = rgba(star, alpha * shown);
    brush.lineWidth = wide;
    brush.beginPath();
    brush.moveTo(Math.cos(a) * from, Math.sin(a) * from);
    brush.lineTo(Math.cos(a) * to, Math.sin(a) * to);
    brush.stroke();
  }
  for (const [delay, color, wide] of [
    [0, colors.hot, 2.4],
    [180, colors.accent, 1.6],
    [420, colors.accent, 0.9],
  ] as const) {
    const grown = easeOut((since - delay) / 2400);
    // A ring whose delay has not passed yet is left out: 300 ms after the burst, the third, at
    // 420, has not begun.
    if (grown <= 0) continue;
    brush.strokeStyle = rgba(color, 0.75 * (1 - grown) ** 1.2 * release);
    brush.lineWidth = wide * (1 + 2 * (1 - grown));
    brush.beginPath();
    brush.arc(0, 0, radius * 0.5 + reach * grown, 0, 2 * Math.PI);
    brush.stroke();
  }
  for (const { a, f, near, size, alpha, big, glint } of SN_SPARKS) {
    // The sparks that fell in fly out again along nearly the same directions, turned a little as
    // they go.
    const far = radius * 0.6 + reach * 1.1 * f * out;
    const [x, y] = [Math.cos(a + out * 0.12) * far, Math.sin(a + out * 0.12) * far];
    const flicker = glint ? 0.5 + 0.5 * Math.sin(since * 0.02 + a * 9) : 1;
    brush.fillStyle = rgba(
      mixRgb(near > 0.6 ? colors.hot : star, star, out),
      clamp01(alpha * fade * flicker),
    );
    brush.beginPath();
    brush.arc(x, y, size * (big ? 1.8 : 1), 0, 2 * Math.PI);
    brush.fill();
  }
  for (const { a, r, spin, turn, half, alpha } of SN_SHARDS) {
    const far = radius * 0.7 + reach * r * out;
    // Spin counts in radians per second: 2 turns a shard by 1 in 500 ms.
    const angle = turn + (spin * since) / 1000;
    const [x, y] = [Math.cos(a) * far, Math.sin(a) * far];
    const [dx, dy] = [Math.cos(angle) * half, Math.sin(angle) * half];
    brush.strokeStyle = rgba(colors.accent, alpha * fade);
    brush.lineWidth = 1.2;
    brush.beginPath();
    brush.moveTo(x - dx, y - dy);
    brush.lineTo(x + dx, y + dy);
    brush.stroke();
  }
}
