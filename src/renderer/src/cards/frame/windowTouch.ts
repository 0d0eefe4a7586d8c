const TOUCHES = ['keydown', 'pointerdown', 'pointermove', 'wheel'] as const;

const listeners = new Set<() => void>();
let isFollowed = false;

/** Hears each sign that the person is at the window, until the returned function is called. */
export function onWindowTouch(listener: () => void): () => void {
  if (!isFollowed) {
    isFollowed = true;
    for (const type of TOUCHES) addEventListener(type, tellAll, { capture: true, passive: true });
  }
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function tellAll(): void {
  for (const listener of [...listeners]) listener();
}
