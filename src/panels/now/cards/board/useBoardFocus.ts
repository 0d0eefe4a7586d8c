import { focusWithRing } from '@ambrovex/ui';
import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { type DrawnLane, nearestTo, type PageKey, shownTiles, type TilePlace, turnTo } from './boardViews.ts';

/** A part of the board that is to have the keyboard as soon as it is drawn and the document has the keyboard. */
type Goal =
  { readonly part: 'tile' | 'question'; readonly taskId: string } | { readonly part: 'stop' | 'find' };

export interface BoardFocus {
  readonly toTile: (taskId: string) => void;
  readonly toQuestion: (taskId: string) => void;
  readonly toStop: () => void;
  readonly toFind: () => void;
}

interface FocusOptions {
  readonly root: RefObject<HTMLElement | null>;
  readonly lanes: readonly DrawnLane[];
  readonly turn: (key: PageKey, page: number) => void;
}

/** Keeps the keyboard on the board: on a tile wherever that goes, and on the nearest one once it has left. */
export function useBoardFocus({ root, lanes, turn }: FocusOptions): BoardFocus {
  const goal = useRef<Goal | undefined>({ part: 'stop' });
  /** The ring shows where the keyboard is, and not where the pointer was. */
  const byKey = useRef(true);
  const held = useRef<TilePlace>(undefined);
  const settle = useRef(() => {});
  settle.current = () => {
    const board = root.current;
    if (!board || !document.hasFocus()) return;
    const isLost = document.activeElement === document.body || document.activeElement === null;
    const next = goal.current ?? (isLost && held.current ? afterLoss(held.current) : undefined);
    if (next) reach(board, next);
    const now = held.current && placeIn(lanes, held.current);
    if (now) held.current = now;
  };

  function afterLoss(lost: TilePlace): Goal {
    const taskId = nearestTo(lanes, lost);
    return taskId === undefined ? { part: 'stop' } : { part: 'tile', taskId };
  }

  function reach(board: HTMLElement, next: Goal) {
    if ('taskId' in next) {
      const at = turnTo(lanes, next.taskId);
      if (at && lanes.some(({ key, page }) => key === at.key && page.page !== at.page)) {
        goal.current = next;
        turn(at.key, at.page);
        return;
      }
    }
    goal.current = undefined;
    const element = elementOf(board, next);
    if (byKey.current) element && focusWithRing(element);
    else element?.focus({ preventScroll: true });
  }

  // Before the first focus is given.
  useLayoutEffect(() => {
    const ends = new AbortController();
    const { signal } = ends;
    const board = root.current;
    board?.addEventListener(
      'focusin',
      ({ target }) => {
        const tile = target instanceof Element ? target.closest<HTMLElement>('[data-board-tile]') : null;
        const taskId = tile?.dataset.boardTile;
        const key = tile?.closest<HTMLElement>('[data-board-lane]')?.dataset.boardLane as PageKey | undefined;
        held.current =
          taskId !== undefined && key ? { taskId, key, index: Number(tile?.dataset.boardIndex) } : undefined;
      },
      { signal },
    );
    // Who presses beside the tiles lets them go.
    document.addEventListener(
      'pointerdown',
      () => {
        held.current = undefined;
        goal.current = undefined;
        byKey.current = false;
      },
      { signal, capture: true },
    );
    document.addEventListener(
      'keydown',
      () => {
        byKey.current = true;
      },
      { signal, capture: true },
    );
    // The window gives the keyboard to the whole document; a press comes with a place of its own.
    addEventListener(
      'focus',
      () =>
        setTimeout(() => {
          if (document.activeElement !== document.body) return;
          goal.current ??= held.current ? undefined : { part: 'stop' };
          settle.current();
        }),
      { signal },
    );
    return () => ends.abort();
  }, [root]);
  useLayoutEffect(() => settle.current());

  return useMemo(() => {
    const to = (next: Goal) => {
      goal.current = next;
      // What is to have the focus may be drawn only now.
      queueMicrotask(() => goal.current === next && settle.current());
    };
    return {
      toTile: (taskId) => to({ part: 'tile', taskId }),
      toQuestion: (taskId) => to({ part: 'question', taskId }),
      toStop: () => to({ part: 'stop' }),
      toFind: () => to({ part: 'find' }),
    };
  }, []);
}

/** The button of a tile. */
export function tileElement(board: Element, taskId: string): HTMLElement | null {
  return board.querySelector(`[data-board-tile="${CSS.escape(taskId)}"] [data-board-open]`);
}

function elementOf(board: HTMLElement, goal: Goal): HTMLElement | null {
  switch (goal.part) {
    case 'tile':
      return tileElement(board, goal.taskId);
    case 'question':
      return (
        board.querySelector('[data-board-confirm] [data-board-default]') ?? tileElement(board, goal.taskId)
      );
    case 'find':
      return board.querySelector('[data-board-find] input');
    case 'stop':
      return (
        board.querySelector<HTMLElement>('[data-board-open][tabindex="0"]') ??
        board.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')
      );
  }
}

function placeIn(lanes: readonly DrawnLane[], { taskId }: TilePlace): TilePlace | undefined {
  for (const lane of lanes) {
    if (!shownTiles(lane).some(({ task }) => task.id === taskId)) continue;
    return { taskId, key: lane.key, index: lane.tiles.findIndex(({ task }) => task.id === taskId) };
  }
  return undefined;
}
