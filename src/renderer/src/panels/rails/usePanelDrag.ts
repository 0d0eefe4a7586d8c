import { type PointerEvent, useLayoutEffect, useRef, useState } from 'react';
import type { PanelTarget } from '../../../../shared/panels/arrangement.ts';
import { type DropTarget, railTargets, targetAt } from './dropTargets.ts';

/** A press that moves less is a click. */
const LIFT_PX = 5;

export interface PanelDrag {
  readonly x: number;
  readonly y: number;
  readonly target: DropTarget | undefined;
  /** Whole slots that hold nothing yet. */
  readonly zones: readonly DropTarget[];
}

/**
 * Lifts a panel by its header, or by its row in Settings, and hands over the place where it is let go. Escape lets it go
 * where it was.
 */
export function usePanelDrag(
  panelId: string,
  drop: (target: PanelTarget) => void,
  targetsOf: (panelId: string) => readonly DropTarget[] = railTargets,
) {
  const start = useRef<{ readonly x: number; readonly y: number } | null>(null);
  const [drag, setDrag] = useState<PanelDrag | null>(null);
  /** A quick hand lets go before its last move is drawn. */
  const newest = useRef<PanelDrag | null>(null);
  const end = () => {
    start.current = null;
    newest.current = null;
    setDrag(null);
  };
  const isHeld = drag !== null;
  // Whoever sees it lifted can take it back at once.
  useLayoutEffect(() => {
    if (!isHeld) return;
    const letGo = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      start.current = null;
      newest.current = null;
      setDrag(null);
    };
    addEventListener('keydown', letGo, true);
    return () => removeEventListener('keydown', letGo, true);
  }, [isHeld]);
  return {
    drag,
    handle: {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const isControl = event.target instanceof Element && event.target.closest('button, [popover]');
        if (event.button !== 0 || isControl) return;
        start.current = { x: event.clientX, y: event.clientY };
        // A quick pointer is elsewhere with its first move, and frames under it would take the others.
        event.currentTarget.setPointerCapture(event.pointerId);
      },
      onPointerMove({ clientX: x, clientY: y }: PointerEvent<HTMLElement>) {
        const from = start.current;
        if (!from || (!newest.current && Math.hypot(x - from.x, y - from.y) < LIFT_PX)) return;
        const targets = targetsOf(panelId);
        const zones = targets.filter(({ box }) => box.height > 0);
        newest.current = { x, y, zones, target: targetAt(targets, { x, y }) };
        setDrag(newest.current);
      },
      onPointerUp() {
        const { target } = newest.current ?? {};
        end();
        if (target) drop({ x: target.x, y: target.y, above: target.above });
      },
      onPointerCancel: end,
      onLostPointerCapture: end,
    },
  };
}
