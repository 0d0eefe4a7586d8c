import { fromLch, linearRgb, parseColor, toLch } from './oklab.ts';

const LIFT_ROUNDS = 24;

/** From 1, the same colour, to 21, black on white; text is easy to read from 4.5 on. */
export function contrast(one: string, other: string): number {
  const lights = [luminance(one), luminance(other)];
  return (Math.max(...lights) + 0.05) / (Math.min(...lights) + 0.05);
}

export interface Lifted {
  readonly color: string;
  /** By how much of the lightness from black to white. */
  readonly moved: number;
}

/**
 * Moves a colour away from its ground, hue unchanged and no further than needed, until its contrast reaches the
 * floor. A floor that can't be reached leaves the colour as it is.
 */
export function lift(color: string, ground: string, floor: number, dark: boolean): Lifted {
  if (contrast(color, ground) >= floor) return { color, moved: 0 };
  const [lightness, chroma, hue] = toLch(color);
  let [near, far] = [lightness, dark ? 1 : 0];
  let lifted: string | undefined;
  for (let round = 0; round < LIFT_ROUNDS; round += 1) {
    const middle = (near + far) / 2;
    const tried = fromLch([middle, chroma, hue]);
    if (contrast(tried, ground) >= floor) {
      lifted = tried;
      far = middle;
    } else {
      near = middle;
    }
  }
  if (lifted === undefined) return { color, moved: 0 };
  return { color: lifted, moved: Math.abs(toLch(lifted)[0] - lightness) };
}

function luminance(color: string): number {
  const [red, green, blue] = linearRgb(parseColor(color));
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
