/*
 * Turns a press on a tile into a drag once the pointer has gone far enough, and reports the lane
 * under it until it is let go, cancelled or ended with Escape. Each press has its own window
 * listeners and local variables, and all of them end through the function held in a ref, which a
 * new press and unmounting call too. During a drag, a loop of animation frames moves the ghost,
 * scrolls near the edges and looks up the lane. State holds what is drawn, and refs hold what
 * listeners need between renders.
 */
import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { PanelTaskRow } from '../../taskBoard.ts';
import { type BoardLane, LANES } from './boardLanes.ts';

/** How far a pressed pointer goes before it drags the tile. */
const DRAG_FROM_PX = 6;
/** Near the edge of what scrolls, a drag scrolls on. */
const EDGE_PX = 48;
const EDGE_STEP_PX = 12;

interface DragOptions {
  readonly onStart: () => void;
  /** Called for each lane that the tile comes over, and for none. */
  readonly onOver: (taskId: string, over: BoardLane | undefined) => void;
  /** Without a lane it was let go beside them all, or taken back. */
  readonly onDrop: (taskId: string, over: BoardLane | undefined) => void;
}

export interface TileDrag {
  readonly grab: (taskId: string, event: PointerEvent<HTMLElement>) => void;
  readonly isOn: () => boolean;
  readonly dragged: string | null;
  readonly over: BoardLane | undefined;
  readonly ghost: (taskOf: (taskId: string) => PanelTaskRow | undefined) => ReactNode;
}

interface Drag {
  readonly taskId: string;
  readonly over: BoardLane | undefined;
}

/** Drags a tile over the lanes, and over the tabs of those that aren't drawn. */
export function useTileDrag(options: DragOptions): TileDrag {
  const [drag, setDrag] = useState<Drag | null>(null);
  const shadow = useRef<HTMLDivElement>(null);
  // The listeners of a press outlive renders, so they read the callbacks from here and not from
  // the render in which the press began.
  const newest = useRef(options);
  newest.current = options;
  const end = useRef(() => {});
  const isOn = useRef(false);
  useEffect(() => () => end.current(), []);

  function grab(
    taskId: string,
    { currentTarget: tile, button, pointerId, clientX, clientY }: PointerEvent<HTMLElement>,
  ) {
    if (button !== 0) return;
    end.current();
    const listening = new AbortController();
    const { signal } = listening;
    let over: BoardLane | undefined;
    let at = { x: clientX, y: clientY };
    let frame = 0;

    // Runs on every frame and not just on moves: while the pointer rests at an edge, the body
    // scrolls on and another lane can come under it.
    const follow = () => {
      shadow.current?.style.setProperty('translate', `${at.x}px ${at.y}px`);
      const under = document.elementFromPoint(at.x, at.y);
      scrollAtEdge(under?.closest('.board-body'), at);
      const name = under?.closest<HTMLElement>('[data-board-drop]')?.dataset.boardDrop;
      // The attribute is plain text, so a name that isn't in LANES counts as no lane.
      const lane = LANES.find((one) => one === name);
      if (lane !== over) {
        over = lane;
        setDrag({ taskId, over });
        newest.current.onOver(taskId, over);
      }
      frame = requestAnimationFrame(follow);
    };
    const stop = (dropped: BoardLane | undefined) => {
      // Read before the drag is ended, which clears it: a press that never became a drag reports
      // no drop.
      const wasOn = isOn.current;
      end.current();
      if (wasOn) newest.current.onDrop(taskId, dropped);
    };
    end.current = () => {
      listening.abort();
      cancelAnimationFrame(frame);
      isOn.current = false;
      setDrag(null);
    };

    // A quick hand leaves the tile with its first move.
    addEventListener(
      'pointermove',
      (event) => {
        at = { x: event.clientX, y: event.clientY };
        // From (100, 100), a move to (104, 104) is about 5.7 px and still a press, while (105,
        // 104) is about 6.4 px and starts the drag. Later moves only update the point, which the
        // loop reads.
        if (isOn.current || Math.hypot(at.x - clientX, at.y - clientY) < DRAG_FROM_PX) return;
        isOn.current = true;
        tile.setPointerCapture(pointerId);
        setDrag({ taskId, over });
        newest.current.onStart();
        follow();
      },
      { signal },
    );
    addEventListener(
      'pointerup',
      () => {
        // The press ends a drag, and opens nothing.
        if (isOn.current) addEventListener('click', swallow, { capture: true, once: true });
        // No click may follow, and then the listener would swallow the next real one. The timeout
        // takes it away once the click of this press has had its turn.
        setTimeout(() => removeEventListener('click', swallow, { capture: true }));
        stop(over);
      },
      { signal },
    );
    addEventListener('pointercancel', () => stop(undefined), { signal });
    addEventListener(
      'keydown',
      (event) => {
        // Before the drag has begun, Escape is left to others. During it, the key is caught on its
        // way down and goes no further.
        if (event.key !== 'Escape' || !isOn.current) return;
        event.preventDefault();
        event.stopPropagation();
        stop(undefined);
      },
      { signal, capture: true },
    );
  }

  return {
    grab,
    isOn: () => isOn.current,
    dragged: drag?.taskId ?? null,
    over: drag?.over,
    ghost(taskOf) {
      const task = drag && taskOf(drag.taskId);
      return (
        task && (
          <div ref={shadow} className="board-ghost" aria-hidden="true">
            <span className="board-tile-key">{task.key}</span> {task.title}
          </div>
        )
      );
    },
  };
}

function swallow(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

function scrollAtEdge(
  body: Element | null | undefined,
  { x, y }: { readonly x: number; readonly y: number },
): void {
  if (!body) return;
  const { left, right, top, bottom } = body.getBoundingClientRect();
  const step = (start: number, finish: number, place: number) => {
    // For a body from 0 to 300, a place of 40 gives -12, 260 gives 12, and anything from 48 to 252
    // gives 0.
    if (place < start + EDGE_PX) return -EDGE_STEP_PX;
    return place > finish - EDGE_PX ? EDGE_STEP_PX : 0;
  };
  body.scrollBy(step(left, right, x), step(top, bottom, y));
}
