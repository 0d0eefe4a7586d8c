/** A press focuses the frame and sends its message at once, but on a busy machine the two arrive well apart. */
const FRAMES_APART = 30;

/**
 * Runs what a frame asked for if the person has just pressed something in it. A frame's own script can't take the
 * keyboard, but the frame keeps it after a press, so focus alone would let its script go on asking.
 */
export function whenPressedInFrame(frame: () => Element | null, then: () => void): void {
  soon(() => holdsFocus(frame()) && navigator.userActivation.isActive, then, FRAMES_APART);
}

function holdsFocus(frame: Element | null): boolean {
  return frame !== null && document.activeElement === frame && document.hasFocus();
}

function soon(isSo: () => boolean, then: () => void, frames: number): void {
  if (isSo()) then();
  else if (frames > 0) requestAnimationFrame(() => soon(isSo, then, frames - 1));
}
