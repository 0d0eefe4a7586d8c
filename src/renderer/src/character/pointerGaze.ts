import type { Attention } from '../../../shared/stage/figureSim.ts';
import { DEFAULT_POINTER_GAZE, lookAfter, type PointerGaze } from '../../../shared/stage/gaze.ts';
import { RADIUS_SHARE } from './drawFigure.ts';

/** How the eyes of one drawn steerwright follow the pointer. */
export interface PointerSetup {
  readonly attention: () => Attention | undefined;
  /** Whether the pointer rests on the figure itself. */
  readonly isOnFigure: () => boolean;
  readonly end: () => void;
}

/** Lets the figure on a canvas follow the pointer over the whole page. */
export function resolvePointerSetup(
  canvas: HTMLCanvasElement,
  gaze: PointerGaze = DEFAULT_POINTER_GAZE,
): PointerSetup {
  let pointer: { readonly x: number; readonly y: number; readonly at: number } | undefined;
  let place: { readonly dx: number; readonly dy: number } | undefined;
  const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
    pointer = { x, y, at: performance.now() };
    place = undefined;
  };
  const forget = () => {
    pointer = undefined;
    place = undefined;
  };
  /** In the figure's radii. Boxes and pointers are told in the same pixels, whatever the window's size. */
  const placeNow = () => {
    if (!pointer || place) return place;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    if (width === 0) return undefined;
    const radius = width * RADIUS_SHARE;
    place = { dx: (pointer.x - left - width / 2) / radius, dy: (pointer.y - top - height / 2) / radius };
    return place;
  };
  addEventListener('pointermove', follow, { passive: true });
  document.documentElement.addEventListener('pointerleave', forget);
  return {
    attention() {
      const to = placeNow();
      if (!to || !pointer) return undefined;
      const share = performance.now() - pointer.at < gaze.patienceMs ? 1 : 0;
      return { ...lookAfter(to.dx, to.dy, gaze), share };
    },
    isOnFigure() {
      const to = placeNow();
      return to !== undefined && Math.hypot(to.dx, to.dy) < 1;
    },
    end() {
      removeEventListener('pointermove', follow);
      document.documentElement.removeEventListener('pointerleave', forget);
    },
  };
}
