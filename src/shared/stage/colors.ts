/** Red, green and blue, each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number];

/** What the steerwright and its crew are drawn with, as the window's look gives it. */
export interface CrewColors {
  /** The lines of the steerwright, and the light of an idle crewmate: a dim ice cyan. */
  readonly accent: Rgb;
  /** The far side of what is drawn in space. */
  readonly dim: Rgb;
  /** The light of work: ember. */
  readonly hot: Rgb;
  /** Multiplies the opacity of lines, which wash out on a light ground. */
  readonly wireBoost: number;
  /** Multiplies the strength of halos. */
  readonly haloBoost: number;
  /** On a light ground light can't be added up: what glows there is laid over it as colour. */
  readonly isLight: boolean;
}

export function mixRgb(a: Rgb, b: Rgb, t: number): Rgb {
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, a[2] + (b[2] - a[2]) * t];
}

/**
 * A cool colour that heats up, from 0 to 1. Ice and ember lie so far apart that a plain mixture of them is grey: on a dark
 * ground it goes through white heat instead.
 */
export function heated(cool: Rgb, { hot, isLight }: CrewColors, heat: number): Rgb {
  if (heat <= 0) return cool;
  if (heat >= 1) return hot;
  const mixed = mixRgb(cool, hot, heat);
  return isLight ? mixed : mixRgb(mixed, [255, 236, 214], 4 * heat * (1 - heat) * 0.62);
}

export function rgba([red, green, blue]: Rgb, alpha: number): string {
  return `rgba(${Math.round(red)}, ${Math.round(green)}, ${Math.round(blue)}, ${alpha})`;
}

export function luminance([red, green, blue]: Rgb): number {
  return (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255;
}
