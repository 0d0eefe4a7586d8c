/*
 * Holds the board's place as React state and hands it to cards.keep, and starts from what
 * card.kept holds when the board mounts. A change of the place is written in the effect after its
 * render, while scrolling goes past the state and is written once it has paused for 200 ms. Both
 * ways share one function that reads refs, so each write carries the newest place and scroll
 * together.
 */
import type { PanelProps } from '@ambrovex/contracts';
import { useCallback, useEffect, useRef, useState } from 'react';
import { type Place, placeOf } from './boardPlace.ts';

/** Scrolling changes the place many times a second. */
const SCROLL_KEPT_AFTER_MS = 200;

export interface KeptPlace {
  readonly place: Place;
  readonly setPlace: (change: (now: Place) => Place) => void;
  /** Where the board is scrolled to, which draws nothing anew. */
  readonly setScroll: (scroll: Place['scroll']) => void;
}

/** The captain's place on the board, which its card keeps. */
export function usePlace(cards: PanelProps['cards'], card: PanelProps['card']): KeptPlace {
  const [place, setPlace] = useState(() => placeOf(card?.kept));
  const scroll = useRef(place.scroll);
  const kept = useRef(place);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const keep = useCallback(() => {
    // The scroll comes from its own ref, since setScroll never updates place.scroll.
    const { query, tagId, projectId, view, pages, selectedTaskId, answered, heard } = kept.current;
    const now = { query, tagId, projectId, view, pages: { ...pages }, selectedTaskId, answered, heard };
    cards
      .keep({ ...now, scroll: { ...scroll.current } })
      .catch((error) => console.error("the board's place isn't kept:", error));
  }, [cards]);
  useEffect(() => {
    // On mount both are the same object, so what was just read isn't written back.
    if (kept.current === place) return;
    kept.current = place;
    keep();
  }, [place, keep]);
  useEffect(() => () => clearTimeout(timer.current), []);
  const setScroll = useCallback(
    (next: Place['scroll']) => {
      scroll.current = next;
      clearTimeout(timer.current);
      timer.current = setTimeout(keep, SCROLL_KEPT_AFTER_MS);
    },
    [keep],
  );
  return { place, setPlace, setScroll };
}
