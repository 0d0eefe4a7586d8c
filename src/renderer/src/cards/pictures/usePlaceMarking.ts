import { type KeyboardEvent, type PointerEvent, useCallback, useRef, useState } from 'react';
import {
  keyStep,
  middleBox,
  movedBox,
  type PictureBox,
  type Size,
  sizedBox,
} from '../../../../shared/cardMarkup/pictureBox.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';

export type MarkTool = 'box' | 'line';
export type MarkedPlace = Pick<NonNullable<CardNote['place']>, 'box' | 'path'>;

/** The most numbers that a line consists of. */
const PATH_MAX = 4000;
/** A line follows the pointer in steps of this part of the picture's longer side. */
const PATH_STEP_PART = 1 / 300;
const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Marks a place on a picture with the pointer, or with the arrow keys, which move a box and with Shift size it. */
export function usePlaceMarking(
  size: Size | undefined,
  tool: MarkTool | null,
  onMarked: (place: MarkedPlace) => void,
) {
  const [place, setPlace] = useState<MarkedPlace>();
  /** What the pressed pointer has drawn, which may be ahead of what is shown. */
  const drawn = useRef<{ readonly start: readonly [number, number]; readonly place: MarkedPlace }>(undefined);
  const drawTo = (event: PointerEvent<HTMLElement>) => {
    if (!size || !drawn.current) return undefined;
    const { start, place: before } = drawn.current;
    const point = pointIn(event, size);
    const now = before.path
      ? { path: longerPath(before.path, point, size) }
      : { box: boxBetween(start, point) };
    drawn.current = { start, place: now };
    setPlace(now);
    return now;
  };
  const handlers = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (!size || !tool || event.button !== 0) return;
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      const start = pointIn(event, size);
      drawn.current = { start, place: tool === 'line' ? { path: [...start] } : {} };
      drawTo(event);
    },
    onPointerMove: drawTo,
    onPointerUp(event: PointerEvent<HTMLElement>) {
      const whole = drawTo(event);
      drawn.current = undefined;
      if (whole) onMarked(whole);
    },
    onPointerCancel() {
      drawn.current = undefined;
      setPlace(undefined);
    },
  };
  /** Answers whether the key was for the mark. */
  const takeKey = ({ key, shiftKey }: KeyboardEvent): boolean => {
    if (!size || !tool) return false;
    const [right, down] = ARROWS[key] ?? [];
    if (right !== undefined && down !== undefined) {
      const step = keyStep(size);
      const change = shiftKey ? sizedBox : movedBox;
      setPlace({ box: place?.box ? change(size, place.box, right * step, down * step) : middleBox(size) });
      return true;
    }
    if (key !== 'Enter' || !place) return false;
    onMarked(place);
    return true;
  };
  return { place, handlers, takeKey, clear: useCallback(() => setPlace(undefined), []) };
}

/** Where the pointer is in the picture's own pixels, whatever size it is shown at. */
function pointIn({ clientX, clientY, currentTarget }: PointerEvent, { width, height }: Size) {
  const shown = currentTarget.getBoundingClientRect();
  const along = (at: number, room: number, length: number) =>
    Math.round(Math.max(0, Math.min(at / room, 1)) * length);
  return [
    along(clientX - shown.left, shown.width, width),
    along(clientY - shown.top, shown.height, height),
  ] as const;
}

function boxBetween(one: readonly [number, number], other: readonly [number, number]): PictureBox {
  return {
    x: Math.min(one[0], other[0]),
    y: Math.min(one[1], other[1]),
    width: Math.max(1, Math.abs(one[0] - other[0])),
    height: Math.max(1, Math.abs(one[1] - other[1])),
  };
}

function longerPath(
  path: readonly number[],
  [x, y]: readonly [number, number],
  { width, height }: Size,
): number[] {
  const far = Math.hypot(x - (path.at(-2) ?? 0), y - (path.at(-1) ?? 0));
  const isStep = far >= Math.max(width, height) * PATH_STEP_PART && path.length + 2 <= PATH_MAX;
  return isStep ? [...path, x, y] : [...path];
}
