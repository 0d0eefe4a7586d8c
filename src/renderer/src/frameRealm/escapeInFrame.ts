const ESCAPE_IN_FRAME = 'escape-in-frame';

/** Whether something in the window closes at an Escape that was pressed in a frame. */
export function isEscapeTaken(frame: Element | null): boolean {
  const pressed = new CustomEvent(ESCAPE_IN_FRAME, { bubbles: true, cancelable: true });
  return frame?.dispatchEvent(pressed) === false;
}

/**
 * Hears Escape before anything else does, in the window and in its frames, until the returned function is called. It
 * goes on to the others unless `take` answers true.
 */
export function takeEscape(take: (pressedOn: Element | null) => boolean): () => void {
  const page = new AbortController();
  const hear = (event: Event) => {
    const isOther = event instanceof KeyboardEvent && (event.key !== 'Escape' || event.isComposing);
    if (isOther || event.defaultPrevented) return;
    if (!take(event.target instanceof Element ? event.target : null)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('keydown', hear, { capture: true, signal: page.signal });
  addEventListener(ESCAPE_IN_FRAME, hear, { capture: true, signal: page.signal });
  return () => page.abort();
}
