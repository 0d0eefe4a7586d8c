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
  soon(() => holdsFocus(frame), then, frames, otherwise);
}

/**
 * Runs what a frame asked for if the person has just pressed something in it. A frame keeps the keyboard after a press,
 * so focus alone would let its script go on asking.
 */
export function whenPressedInFrame(frame: Frame, then: () => void): void {
  soon(() => holdsFocus(frame) && navigator.userActivation.isActive, then, GESTURE_FOCUS_FRAMES);
}

function holdsFocus(frame: Frame): boolean {
  const element = frame();
  return element !== null && document.activeElement === element && document.hasFocus();
}

function soon(isSo: () => boolean, then: () => void, frames: number, otherwise?: () => void): void {
  if (isSo()) then();
  else if (frames === 0) otherwise?.();
  else requestAnimationFrame(() => soon(isSo, then, frames - 1, otherwise));
}
