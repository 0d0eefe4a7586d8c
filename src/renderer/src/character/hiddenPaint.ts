import { prefersReducedMotion } from './reducedMotion.ts';

let isHidden = false;

/** Tells the stage that it can't be seen: its character has faded behind the cards. */
export function setCharacterPaintHidden(hidden: boolean): void {
  isHidden = hidden;
}

/**
 * Whether a drawing loop leaves out this frame's drawing. A canvas without a picture gets one also behind the cards, and
 * so does a still, which has no next frame to catch up on.
 */
export function skipHiddenPaint(holdsPicture: boolean): boolean {
  return isHidden && holdsPicture && !prefersReducedMotion();
}
