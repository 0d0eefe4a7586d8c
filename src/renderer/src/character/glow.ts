const WIDTH_SHARE = 0.075;

/** The blur of the figure's glow: canvases measure it in their own pixels, whatever they are scaled by. */
export function steerwrightGlowBlurPx(glow: number, size: number, ratio: number): number {
  return Math.max(0, glow) * WIDTH_SHARE * size * ratio;
}
