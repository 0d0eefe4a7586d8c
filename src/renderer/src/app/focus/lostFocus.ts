import { available, focusTakenElsewhere } from './available.ts';

/** Where the focus can go when the control that had it goes away. */
export interface Landing {
  /** Puts the focus there, and answers whether it is there to take it. */
  readonly land: () => boolean;
  /** The place is on its way: the focus follows once it is there. */
  readonly isWaiting: () => boolean;
}

/** A place that never comes is given up. */
const WAIT_MS = 1_000;

/** Puts lost focus in the first place that takes it, until the returned function is called. */
export function followLostFocus(landings: readonly Landing[]): () => void {
  const page = new AbortController();
  let last: Element | null = document.activeElement;
  const look = () => {
    if (document.activeElement !== document.body || last === document.body || available(last)) return;
    last = document.body;
    landIn(landings, performance.now() + WAIT_MS);
  };
  const changes = new MutationObserver(look);
  changes.observe(document.body, {
    attributeFilter: ['aria-hidden', 'disabled', 'hidden', 'inert'],
    childList: true,
    subtree: true,
  });
  const note = () => {
    last = document.activeElement;
  };
  addEventListener('focusin', note, { signal: page.signal });
  return () => {
    changes.disconnect();
    page.abort();
  };
}

function landIn(landings: readonly Landing[], until: number): void {
  if (focusTakenElsewhere()) return;
  for (const { land, isWaiting } of landings) {
    if (land()) return;
    if (isWaiting() && performance.now() < until) {
      requestAnimationFrame(() => landIn(landings, until));
      return;
    }
  }
}
