/*
 * Measures the window and its docked rails, turns them into widths for a card and its thread, and
 * folds the rails when the placement asks for it. Measurements live in state and are renewed on a
 * resize or a style change on the page's root; the fold is written back to that same root.
 */
import { useLayoutEffect, useState } from 'react';
import {
  type CardSizeRequest,
  cardPlacement,
  centeredRailsWidth,
  requestedCardWidth,
  type ThreadPlacement,
  threadPlacement,
} from './geometry.ts';

interface Room {
  readonly window: number;
  readonly clearance: number;
}

/** How wide a card and its thread stand in the window as it is, with the rails folded away where they must give way. */
export function useCardRoom(
  request: CardSizeRequest,
  isThreadOpen: boolean,
  isShown: boolean,
): Omit<ThreadPlacement, 'folded'> {
  const [{ window, clearance }, setRoom] = useState(measured);
  useLayoutEffect(() => {
    const measure = () =>
      setRoom((before) => {
        const now = measured();
        // Handing back the old object lets React skip the render. The observer also hears the
        // fold's own style changes, so this keeps them from causing needless work.
        return before.window === now.window && before.clearance === now.clearance ? before : now;
      });
    // The size of the whole window and the rails' widths stand on the page's root.
    const looks = new MutationObserver(measure);
    looks.observe(document.documentElement, { attributeFilter: ['style'] });
    addEventListener('resize', measure);
    return () => {
      looks.disconnect();
      removeEventListener('resize', measure);
    };
  }, []);

  // Without a thread, its home is still worked out, as it depends on the window's width alone:
  // below 720 it is in place.
  const placement = isThreadOpen
    ? threadPlacement(window, clearance, requestedCardWidth(request))
    : {
        ...cardPlacement(window, clearance, request),
        home: threadPlacement(window, clearance).home,
        thread: 0,
      };
  // A card drawn ahead or leaving must not fold the rails for the one in view.
  const isFolding = isShown && placement.folded;
  useLayoutEffect(() => {
    if (!isFolding) return;
    const { dataset, style } = document.documentElement;
    dataset.railsFolded = '';
    for (const side of ['left', 'right']) style.setProperty(`--occupied-rail-${side}`, '0px');
    return () => {
      delete dataset.railsFolded;
      for (const side of ['left', 'right']) style.removeProperty(`--occupied-rail-${side}`);
    };
  }, [isFolding]);
  return placement;
}

function measured(): Room {
  const root = document.documentElement;
  const style = getComputedStyle(root);
  const rail = (side: string) => Number.parseFloat(style.getPropertyValue(`--rail-docked-${side}`)) || 0;
  // A missing or zero zoom counts as 1, which also avoids dividing by zero. An inner width of 1500
  // at zoom 1.25 gives 1200.
  const zoom = Number.parseFloat(root.style.getPropertyValue('--window-zoom')) || 1;
  return { window: innerWidth / zoom, clearance: centeredRailsWidth(rail('left'), rail('right')) };
}
