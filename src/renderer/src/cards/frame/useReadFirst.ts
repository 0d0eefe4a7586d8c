import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';

/** No double click is slower, and nobody reads and presses faster. */
const READ_MS = 500;
/** A control that moves by less stays under the pointer. */
const MOVE_PX = 8;
const PRESSED = '[data-card-actions] button, [data-card-leave]';

/**
 * Drops the pointer's clicks on a card's controls right after the card came up, changed, or moved them: they were meant
 * for what stood there before, like the second half of a double click, or a click in a body that shrinks under it.
 * `middle` is what stands above the controls, and `shows` names what can be read there; the returned function tells that
 * other words have come up under the same name.
 */
export function useReadFirst(
  middle: { readonly current: HTMLElement | null },
  shows: string | undefined,
): () => void {
  const since = useRef(0);
  const frame = useRef(0);
  const begin = useCallback(() => {
    // Nothing new can be seen before the frame that draws it has ended, which takes a busy computer long.
    since.current = Number.POSITIVE_INFINITY;
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      frame.current = requestAnimationFrame(() => {
        since.current = performance.now();
      });
    });
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time begins anew with what is shown.
  useLayoutEffect(begin, [begin, shows]);

  useEffect(() => {
    const element = middle.current;
    if (!element) return;
    let height = element.offsetHeight;
    const moves = new ResizeObserver(() => {
      if (Math.abs(element.offsetHeight - height) < MOVE_PX) return;
      height = element.offsetHeight;
      begin();
    });
    moves.observe(element);
    return () => moves.disconnect();
  }, [middle, begin]);

  useEffect(() => {
    const card = middle.current?.closest<HTMLElement>('[data-response-card]');
    const hear = (event: MouseEvent) => {
      // A key's press was meant for what has the focus.
      const isPointed = event.detail > 0 && event.target instanceof Element && event.target.closest(PRESSED);
      if (isPointed && event.timeStamp - since.current < READ_MS) event.stopPropagation();
    };
    card?.addEventListener('click', hear, { capture: true });
    return () => card?.removeEventListener('click', hear, { capture: true });
  }, [middle]);
  return begin;
}
