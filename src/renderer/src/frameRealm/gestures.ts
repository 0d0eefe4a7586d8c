/** A click focuses the frame and sends its message at once, but the two arrive apart by a frame or two. */
export const GESTURE_FOCUS_FRAMES = 6;

type Frame = () => Element | null;

/**
 * Runs what a frame asked for if the frame holds the keyboard now or within a few animation frames. A frame's own script
 * can't take the keyboard, so the gesture behind it is the person's. Without it nothing happens, or `otherwise`.
 */
export function whenFrameHoldsFocus(
  frame: Frame,
  then: () => void,
  frames: number = GESTURE_FOCUS_FRAMES,
  otherwise?: () => void,
): void {
  const element = frame();
  if (element !== null && document.activeElement === element && document.hasFocus()) then();
  else if (frames === 0) otherwise?.();
  else requestAnimationFrame(() => whenFrameHoldsFocus(frame, then, frames - 1, otherwise));
}
