import type { PanelPoint } from '@ambrovex/contracts';
import { useLayoutEffect, useRef } from 'react';

export interface Peek {
  /** Points the window's summary at what somebody rests on, or lets it go. */
  readonly rest: (taskId: string, element: Element | null) => void;
  /** Answers whether there was one to let go. */
  readonly letGo: () => boolean;
}

/** The summary follows the row that the keyboard holds; where a row moved away under the pointer, it goes. */
export function usePeek({ peek }: Pick<PanelPoint, 'peek'>, drawn: unknown): Peek {
  const rested = useRef<{ readonly taskId: string; readonly element: Element; readonly middle: number }>(
    undefined,
  );
  const letGo = () => {
    const { current: was } = rested;
    rested.current = undefined;
    if (was) void peek(was.taskId, null);
    return was !== undefined;
  };
  const rest = (taskId: string, element: Element | null) => {
    if (element) {
      rested.current = { taskId, element, middle: middleOf(element) };
      void peek(taskId, element);
    } else if (rested.current?.taskId === taskId) letGo();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows move only when the list is drawn anew.
  useLayoutEffect(() => {
    const { current: was } = rested;
    if (!was || (was.element.isConnected && middleOf(was.element) === was.middle)) return;
    if (was.element.isConnected && was.element.contains(document.activeElement))
      rest(was.taskId, was.element);
    else letGo();
  }, [drawn]);
  return { rest, letGo };
}

/** Where an element is, however tall it grows under the pointer. */
function middleOf(element: Element): number {
  const { top, bottom } = element.getBoundingClientRect();
  return (top + bottom) / 2;
}
