/** Pixels of the screen for each pixel of the page where an element stands, the size of the whole window counted in. */
export function pixelRatio(element: Element): number {
  return (globalThis.devicePixelRatio || 1) * (element.currentCSSZoom || 1);
}

/**
 * Gives a canvas one pixel for each of the screen's. Answers whether that changed it, which leaves it blank: the caller
 * then draws the same moment again.
 */
export function fitBacking(canvas: HTMLCanvasElement, width: number, height: number = width): boolean {
  const ratio = pixelRatio(canvas);
  const [across, down] = [Math.round(width * ratio), Math.round(height * ratio)];
  if (canvas.width === across && canvas.height === down) return false;
  canvas.width = across;
  canvas.height = down;
  return true;
}
