import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { leadingDrop, type PanelFeedLine } from './feedRows.ts';

/** So near to an edge the view still counts as being there. */
const STICK_THRESHOLD_PX = 8;

/**
 * Keeps the newest line in view for whoever reads at the end, and the lines that they look at for everybody else. The feed
 * carries marks for what lies out of view.
 */
export function useFeedScroll(lines: readonly PanelFeedLine[]): {
  readonly feed: RefObject<HTMLUListElement | null>;
  readonly onScroll: () => void;
} {
  const feed = useRef<HTMLUListElement>(null);
  const seen = useRef({ lines, top: 0, isAtEnd: true });

  const onScroll = useCallback(() => {
    if (!feed.current) return;
    const { scrollTop: top, scrollHeight, clientHeight } = feed.current;
    const isAtEnd = scrollHeight - clientHeight - top <= STICK_THRESHOLD_PX;
    Object.assign(seen.current, { top, isAtEnd });
    feed.current.toggleAttribute('data-overflow', scrollHeight > clientHeight);
    feed.current.toggleAttribute('data-feed-above', top > STICK_THRESHOLD_PX);
    feed.current.toggleAttribute('data-feed-below', !isAtEnd);
  }, []);

  useLayoutEffect(() => {
    const { current: element } = feed;
    const { lines: painted, top, isAtEnd } = seen.current;
    seen.current.lines = lines;
    if (!element) return;
    const rowHeight = element.firstElementChild?.getBoundingClientRect().height ?? 0;
    element.scrollTop = isAtEnd ? element.scrollHeight : top - leadingDrop(painted, lines) * rowHeight;
    onScroll();
  }, [lines, onScroll]);

  useEffect(() => {
    const { current: element } = feed;
    if (!element) return;
    const sizes = new ResizeObserver(() => {
      if (seen.current.isAtEnd) element.scrollTop = element.scrollHeight;
      onScroll();
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [onScroll]);

  return { feed, onScroll };
}
