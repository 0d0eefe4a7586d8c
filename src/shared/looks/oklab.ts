/** Red, green and blue, each from 0 to 1 where a screen can show it. */
export type Rgb = readonly [red: number, green: number, blue: number];
/** Lightness, and the two axes from green to red and from blue to yellow. */
export type Oklab = readonly [lightness: number, a: number, b: number];
/** The same space by lightness, chroma, and hue in degrees. */
export type Oklch = readonly [lightness: number, chroma: number, hue: number];

const CHROMA_ROUNDS = 24;

export function rgbToOklab(rgb: Rgb): Oklab {
  const [red, green, blue] = linearRgb(rgb);
  const l = Math.cbrt(0.4122214708 * red + 0.5363325363 * green + 0.0514459929 * blue);
  const m = Math.cbrt(0.2119034982 * red + 0.6806995451 * green + 0.1073969566 * blue);
  const s = Math.cbrt(0.0883024619 * red + 0.2817188376 * green + 0.6299787005 * blue);
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ];
}

/** The channels of a colour that no screen shows lie outside 0 to 1. */
export function oklabToRgb([lightness, a, b]: Oklab): Rgb {
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    encoded(4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s),
    encoded(-1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s),
    encoded(-0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s),
  ];
}

/** The channels in proportion to their light. */
export function linearRgb([red, green, blue]: Rgb): Rgb {
  return [decoded(red), decoded(green), decoded(blue)];
}

export function toLch(color: string): Oklch {
  const [lightness, a, b] = rgbToOklab(parseColor(color));
  return [lightness, Math.hypot(a, b), (Math.atan2(b, a) * 180) / Math.PI];
}

/** The colour of that lightness and hue, with as much of the chroma as a screen shows. */
export function fromLch([lightness, chroma, hue]: Oklch): string {
  const light = Math.min(Math.max(lightness, 0), 1);
  const angle = (hue * Math.PI) / 180;
  const withChroma = (c: number) => oklabToRgb([light, c * Math.cos(angle), c * Math.sin(angle)]);
  if (isShown(withChroma(chroma))) return formatColor(withChroma(chroma));
  let [shown, tooMuch] = [0, chroma];
  for (let round = 0; round < CHROMA_ROUNDS; round += 1) {
    const middle = (shown + tooMuch) / 2;
    if (isShown(withChroma(middle))) shown = middle;
    else tooMuch = middle;
  }
  return formatColor(withChroma(shown));
}

/** How different two colours look: black and white are 1 apart. */
export function colorDistance(one: string, other: string): number {
  const [l1, a1, b1] = rgbToOklab(parseColor(one));
  const [l2, a2, b2] = rgbToOklab(parseColor(other));
  return Math.hypot(l1 - l2, a1 - a2, b1 - b2);
}

/** The channels of a colour written as "#" and six hexadecimal digits. */
export function parseColor(color: string): Rgb {
  const channel = (at: number) => Number.parseInt(color.slice(at, at + 2), 16) / 255;
  return [channel(1), channel(3), channel(5)];
}

export function formatColor(rgb: Rgb): string {
  const digits = rgb.map((channel) =>
    Math.round(Math.min(Math.max(channel, 0), 1) * 255)
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('')}`;
}

function isShown(rgb: Rgb): boolean {
  return rgb.every((channel) => channel >= 0 && channel <= 1);
}

function decoded(channel: number): number {
  return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
}

function encoded(light: number): number {
  return light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055;
}
