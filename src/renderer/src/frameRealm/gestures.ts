/** A press focuses the frame and sends its message at once, but on a busy machine the two arrive well apart. */
const FRAMES_APART = 30;

/**
 * Runs what a frame asked for if the person has just pressed something in it. A frame's own script can't take the
 * keyboard, but the frame keeps it after a press, so focus alone would let its script go on asking.
 */
export function whenPressedInFrame(frame: () => Element | null, then: () => void): void {
  void pressedInFrame(frame).then((isPressed) => isPressed && then());
}

/** The same as an answer, for whoever has to give one. */
export function pressedInFrame(frame: () => Element | null): Promise<boolean> {
  const isPressed = () => holdsFocus(frame()) && navigator.userActivation.isActive;
  return new Promise((resolve) => soon(isPressed, resolve, FRAMES_APART));
}

function holdsFocus(frame: Element | null): boolean {
  return frame !== null && document.activeElement === frame && document.hasFocus();
}

function soon(isSo: () => boolean, then: (isSo: boolean) => void, frames: number): void {
  if (isSo()) then(true);
  else if (frames > 0 && !document.hidden) requestAnimationFrame(() => soon(isSo, then, frames - 1));
  else then(false);
}
