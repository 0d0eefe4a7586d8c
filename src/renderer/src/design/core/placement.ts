/** How close to the window's edge anything that floats may come, in pixels. */
export const EDGE = 8;
const GAP = 6;
/** Clear of the edge of the panel that the box is in. */
const ASIDE_GAP = 16;

interface Size {
  readonly width: number;
  readonly height: number;
}

type Box = Pick<DOMRectReadOnly, 'top' | 'right' | 'bottom' | 'left'>;

/** Where a label of what stands above the main message ends: it never covers what is being typed. */
export function footFor({ bottom }: Pick<Box, 'bottom'>): number {
  const field = document.querySelector('[data-message-field="main-message"]')?.getBoundingClientRect();
  return field && bottom <= field.top ? field.top : innerHeight;
}

/** Puts a floating element under the middle of a box, or above it where the window, or what stands at its foot, begins. */
export function placeBeside(element: HTMLElement, box: Box, foot = innerHeight): void {
  const size = sizeOf(element);
  const below = box.bottom + GAP;
  const top = below + size.height > foot - EDGE ? box.top - GAP - size.height : below;
  moveTo(element, size, (box.left + box.right - size.width) / 2, top);
}

/** Puts a floating element at the side of a box where the window has more room, level with it. */
export function placeAside(element: HTMLElement, box: Box, foot = innerHeight): void {
  const size = sizeOf(element);
  const isOnLeft = box.left > innerWidth - box.right;
  const left = isOnLeft ? box.left - ASIDE_GAP - size.width : box.right + ASIDE_GAP;
  moveTo(element, size, left, Math.min(box.top, foot - EDGE - size.height));
}

/** Puts an element's corner at a point, on whichever side of it the window has room. */
export function placeAtPoint(
  element: HTMLElement,
  { x, y }: { readonly x: number; readonly y: number },
): void {
  const size = sizeOf(element);
  const { width, height } = size;
  const startsLeft = getComputedStyle(element).direction !== 'rtl';
  const onRight = startsLeft ? x + width <= innerWidth - EDGE : x - width < EDGE;
  const under = y + height <= innerHeight - EDGE;
  element.style.transformOrigin = `${onRight ? 'left' : 'right'} ${under ? 'top' : 'bottom'}`;
  moveTo(element, size, onRight ? x : x - width, under ? y : y - height);
}

/** In the window's own pixels, whatever size the person draws everything at, and without a move under way. */
function sizeOf(element: HTMLElement): Size {
  const zoom = element.currentCSSZoom;
  return { width: element.offsetWidth * zoom, height: element.offsetHeight * zoom };
}

function moveTo(element: HTMLElement, { width, height }: Size, left: number, top: number): void {
  const within = (place: number, room: number) => Math.max(EDGE, Math.min(place, room - EDGE));
  element.style.left = `${within(left, innerWidth - width) / element.currentCSSZoom}px`;
  element.style.top = `${within(top, innerHeight - height) / element.currentCSSZoom}px`;
}
