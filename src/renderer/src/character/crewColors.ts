import { type CrewColors, luminance, type Rgb } from '../../../shared/stage/colors.ts';

/** The colours that an element's look gives the stage. Read them when the look changes, never for each frame. */
export function readCrewColors(element: Element): CrewColors {
  const style = getComputedStyle(element);
  const color = (token: string) => toRgb(style.getPropertyValue(token));
  const factor = (token: string) => Number.parseFloat(style.getPropertyValue(token)) || 1;
  const [accent, dim] = [color('--wire-accent'), color('--wire-dim')];
  return {
    accent,
    dim,
    hot: color('--wire-hot'),
    wireBoost: factor('--wire-boost'),
    haloBoost: factor('--halo-boost'),
    isLight: luminance(dim) > luminance(accent),
  };
}

/** A look may write a colour in any way that the browser reads: one painted pixel tells its channels. */
function toRgb(color: string): Rgb {
  const pixel = new OffscreenCanvas(1, 1).getContext('2d');
  if (!pixel) return [127, 127, 127];
  pixel.fillStyle = color.trim();
  pixel.fillRect(0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = pixel.getImageData(0, 0, 1, 1).data;
  return [red, green, blue];
}
