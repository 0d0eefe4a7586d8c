import { available, focusTakenElsewhere } from './available.ts';
import { regionOf } from './windowRegions.ts';

/** Where the focus can go when the control that had it goes away. */
export interface Landing {
  /** Puts the focus there, and answers whether it is there to take it. `left` is the part of the window that it was in. */
  readonly land: (left: Element | null) => boolean;
  /** The place is on its way: the focus follows once it is there. */
  readonly isWaiting: (left: Element | null) => boolean;
}

/** A place that never comes is given up. */
const WAIT_MS = 1_000;
/** How many steps back the way out of a part of the window may be. */
const STEPS_KEPT = 8;

interface Step {
  readonly control: Element;
  /** The part of the window that it is in. */
  readonly region: Element | null;
}

/**
 * Puts lost focus back on the control that led to the lost one, where that is still there in the same part of the
 * window, and else in the first place that takes it. Ends when the returned function is called.
 */
export function followLostFocus(landings: readonly Landing[]): () => void {
  const page = new AbortController();
  let last: Element | null = document.activeElement;
  let steps: readonly Step[] = [];
  const look = () => {
    if (document.activeElement !== document.body || last === document.body || available(last)) return;
    last = document.body;
    const region = steps.at(-1)?.region ?? null;
    const way = steps.filter((step) => region !== null && step.region === region);
    const before = way.map(({ control }) => control).findLast(available);
    if (before) before.focus();
    else landIn(landings, region, performance.now() + WAIT_MS);
  };
  const changes = new MutationObserver(look);
  changes.observe(document.body, {
    attributeFilter: ['aria-hidden', 'disabled', 'hidden', 'inert'],
    childList: true,
    subtree: true,
  });
  const note = () => {
    last = document.activeElement;
    if (!last) return;
    const still = steps.filter(({ control }) => control.isConnected);
    steps = [...still, { control: last, region: regionOf(last) }].slice(-STEPS_KEPT);
  };
  addEventListener('focusin', note, { signal: page.signal });
  return () => {
    changes.disconnect();
    page.abort();
  };
}

function landIn(landings: readonly Landing[], left: Element | null, until: number): void {
  if (focusTakenElsewhere()) return;
  for (const { land, isWaiting } of landings) {
    if (land(left)) return;
    if (isWaiting(left) && performance.now() < until) {
      requestAnimationFrame(() => landIn(landings, left, until));
      return;
    }
  }
}
