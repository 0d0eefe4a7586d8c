/*
 * Keeps items that dropped out of a list, marked as leaving, until a timer clears them. The caller
 * must pass the same array while nothing changes.
 */
import { useEffect, useState } from 'react';
import { motionToken } from '../design/index.ts';

/** The items with those that have just gone, for as long as they take to leave. */
export function useLeaving<Item extends { readonly key: string }>(
  items: readonly Item[],
  duration: `--dur-${string}`,
): readonly (Item & { readonly leaving: boolean })[] {
  const [last, setLast] = useState(items);
  const [gone, setGone] = useState<readonly Item[]>([]);
  const isThere = ({ key }: Item) => items.some((item) => item.key === key);
  if (last !== items) {
    setLast(items);
    // An item that came back is no longer gone, so its key isn't drawn twice.
    const left = [...gone, ...last].filter((item) => !isThere(item));
    if (left.length > 0 || gone.length > 0) setGone(left);
  }
  useEffect(() => {
    if (gone.length === 0) return;
    const timer = setTimeout(() => setGone([]), motionToken(document.documentElement, duration));
    return () => clearTimeout(timer);
  }, [gone, duration]);
  // Leaving items come first: after `a, b` becomes `b, c`, the result is `a` leaving, then `b, c`.
  return [
    ...gone.filter((item) => !isThere(item)).map((item) => ({ ...item, leaving: true })),
    ...items.map((item) => ({ ...item, leaving: false })),
  ];
}
