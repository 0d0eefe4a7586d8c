/** A box in the window's pixels. */
export interface Box {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

/** Scrolls everything that scrolls around a box, from the inside out, until the box is in sight; answers where it is then. */
export function bringIntoSight(inside: Element | null, box: Box): Box {
  let { top, right, bottom, left } = box;
  for (let scroller = inside; scroller; scroller = scroller.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(scroller);
    const zoom = scroller.currentCSSZoom;
    const frame = scroller.getBoundingClientRect();
    if (scrolls(overflowY) && scroller.scrollHeight > scroller.clientHeight) {
      const start = frame.top + scroller.clientTop * zoom;
      const before = scroller.scrollTop;
      const by = stepInto(top, bottom, start, start + scroller.clientHeight * zoom);
      if (by !== 0) scroller.scrollTo({ top: before + by / zoom, behavior: 'instant' });
      const moved = (scroller.scrollTop - before) * zoom;
      top -= moved;
      bottom -= moved;
    }
    if (scrolls(overflowX) && scroller.scrollWidth > scroller.clientWidth) {
      const start = frame.left + scroller.clientLeft * zoom;
      const before = scroller.scrollLeft;
      const by = stepInto(left, right, start, start + scroller.clientWidth * zoom);
      if (by !== 0) scroller.scrollTo({ left: before + by / zoom, behavior: 'instant' });
      const moved = (scroller.scrollLeft - before) * zoom;
      left -= moved;
      right -= moved;
    }
  }
  return { top, right, bottom, left };
}

function scrolls(overflow: string): boolean {
  return overflow === 'auto' || overflow === 'scroll';
}

/** How far to scroll so that what runs from `from` to `to` stands in the middle of the room, or begins with it. */
function stepInto(from: number, to: number, start: number, end: number): number {
  if (from >= start && to <= end) return 0;
  return from - start - Math.max(0, end - start - (to - from)) / 2;
}
