/**
 * Keeps a canvas in the middle of the element around it, as a square of `share` of its width. Whatever stands where, the
 * canvas lies on whole pixels of the screen, or all its lines would blur. Answers its side in the page's pixels.
 */
export function centreOnPixels(canvas: HTMLCanvasElement, share: number): number {
  const place = canvas.parentElement?.getBoundingClientRect();
  if (!place) return 0;
  const zoom = canvas.currentCSSZoom;
  // Boxes are told in the window's pixels, which the size of the whole window multiplies.
  const [ratio, own] = [devicePixelRatio, devicePixelRatio * zoom];
  const side = Math.round(place.width * share * ratio);
  const beside = (start: number, length: number) =>
    (Math.round((start + length / 2) * ratio - side / 2) - start * ratio) / own;
  put(canvas, 'width', side / own);
  put(canvas, 'height', side / own);
  put(canvas, 'left', beside(place.left, place.width));
  put(canvas, 'top', beside(place.top, place.height));
  return side / own;
}

/** Writes only what has changed: each change lays the page out anew. */
function put(canvas: HTMLCanvasElement, name: 'width' | 'height' | 'left' | 'top', pixels: number): void {
  const value = `${pixels.toFixed(3)}px`;
  if (canvas.style[name] !== value) canvas.style[name] = value;
}
