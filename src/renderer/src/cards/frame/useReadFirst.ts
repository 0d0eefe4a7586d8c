import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';

/** No double click is slower, and nobody reads and presses faster. */
const READ_MS = 500;
const PRESSED = '[data-card-actions] button, [data-card-leave]';

/**
 * Drops the pointer's clicks on a card's controls right after the card came up or changed: they were meant for what
 * stood there before, like the second half of a double click. `shows` names what can be read; the returned function
 * tells that other words have come up under the same name.
 */
export function useReadFirst(
  inside: { readonly current: HTMLElement | null },
  shows: string | undefined,
): () => void {
  const since = useRef(0);
  const begin = useCallback(() => {
    since.current = performance.now();
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time begins anew with what is shown.
  useLayoutEffect(begin, [begin, shows]);
  useEffect(() => {
    const card = inside.current?.closest<HTMLElement>('[data-response-card]');
    const hear = (event: MouseEvent) => {
      // A key's press was meant for what has the focus.
      const isPointed = event.detail > 0 && event.target instanceof Element && event.target.closest(PRESSED);
      if (isPointed && event.timeStamp - since.current < READ_MS) event.stopPropagation();
    };
    card?.addEventListener('click', hear, { capture: true });
    return () => card?.removeEventListener('click', hear, { capture: true });
  }, [inside]);
  return begin;
}
