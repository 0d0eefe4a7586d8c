/*
 * Draws a task row's start and pin buttons, and tells the row how wide they are. The width goes
 * into the row's `--controls` property, set before the first paint and again when the buttons
 * change size. A press hands the task to `acts`; whether it is pinned is read from `task` at each
 * drawing.
 */
import { nowPanelPin, nowPanelUnpin } from '@ambrovex/contracts';
import { PinGlyph } from '@ambrovex/ui';
import { useLayoutEffect, useRef } from 'react';
import { startMoveOf } from './startMove.ts';
import type { RowActs } from './TaskRowView.tsx';
import { isPinned, type PanelTaskRow } from './taskBoard.ts';
import { ROW_START_LABEL } from './words.ts';

export interface RowControlsProps {
  readonly task: PanelTaskRow;
  readonly navKey: string;
  /**
   * Not enough alone: `startMoveOf` has to find a move for the task too.
   */
  readonly canStart: boolean;
  readonly acts: Pick<RowActs, 'start' | 'pin'>;
}

/** What a row offers while somebody rests on it. It lies over the row's end, which fades out under it. */
export function RowControls({ task, navKey, canStart, acts }: RowControlsProps) {
  const controls = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const { current: drawn } = controls;
    // The property is set on the parent, so the span has to stay the row's direct child.
    const row = drawn?.parentElement;
    if (!drawn || !row) return;
    const measure = () => row.style.setProperty('--controls', `${drawn.offsetWidth}px`);
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(drawn);
    return () => {
      sizes.disconnect();
      row.style.removeProperty('--controls');
    };
  }, []);
  const pinned = isPinned(task);
  // Names what a press will do, not how the task stands.
  const pinWords = pinned ? nowPanelUnpin() : nowPanelPin();
  return (
    <span ref={controls} data-now-controls="">
      {canStart && startMoveOf(task) && (
        <button
          type="button"
          tabIndex={-1}
          data-now-start={task.id}
          data-now-nav={`start ${navKey}`}
          onClick={() => acts.start(task)}
        >
          {ROW_START_LABEL()}
        </button>
      )}
      <button
        type="button"
        tabIndex={-1}
        aria-label={pinWords}
        data-now-pin={task.id}
        data-now-pinned={pinned ? '' : undefined}
        data-now-nav={`pin ${navKey}`}
        onClick={() => acts.pin(task)}
      >
        <PinGlyph pinned={pinned} size={12} />
      </button>
    </span>
  );
}
