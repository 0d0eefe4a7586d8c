/*
 * Holds the browser's place and camera as React state, both first read from what the card has
 * kept, and writes changes back through `cards.keep`. A ref carries the newest pair, so a change
 * to either one saves both together. A new place is kept at once, a turning camera only when it
 * rests.
 */
import type { PanelProps } from '@ambrovex/contracts';
import { useCallback, useEffect, useRef, useState } from 'react';
import { cameraOf, type Place, placeOf } from './browserPlace.ts';
import type { Camera } from './camera.ts';

/** The camera turns many times a second. */
const CAMERA_KEPT_AFTER_MS = 200;

export interface KeptPlace {
  readonly place: Place;
  readonly setPlace: (change: (now: Place) => Place) => void;
  readonly camera: Camera;
  readonly setCamera: (camera: Camera) => void;
}

/** The captain's place in the browser, which its card keeps. */
export function usePlace(cards: PanelProps['cards'], card: PanelProps['card']): KeptPlace {
  const [place, setPlace] = useState(() => placeOf(card?.kept));
  const [camera, setCamera] = useState(() => cameraOf(card?.kept));
  const kept = useRef({ place, camera });
  const keep = useCallback(() => {
    const { selection, pages, ...fields } = kept.current.place;
    cards
      .keep({
        ...fields,
        selection: selection && { ...selection },
        pages: { ...pages },
        camera: { ...kept.current.camera },
      })
      .catch((error) => console.error("the place in the browser isn't kept:", error));
  }, [cards]);
  useEffect(() => {
    // At mounting the ref holds this same object, so opening the card writes nothing.
    if (kept.current.place === place) return;
    kept.current = { ...kept.current, place };
    keep();
  }, [place, keep]);
  useEffect(() => {
    if (kept.current.camera === camera) return;
    kept.current = { ...kept.current, camera };
    // A further turn clears this timer, so a steady drag is written once, after its last step.
    const timer = setTimeout(keep, CAMERA_KEPT_AFTER_MS);
    return () => clearTimeout(timer);
  }, [camera, keep]);
  return { place, setPlace, camera, setCamera };
}
