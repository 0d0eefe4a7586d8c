const OUT_OF_REACH = '[inert], [hidden], [aria-hidden="true"]';
const SEARCH = '[data-command-search]';

/** Whether an element is a live control of the page, which the focus can go to. */
export function available(element: Element | null): element is HTMLElement {
  return (
    element instanceof HTMLElement &&
    element.isConnected &&
    !element.matches(':disabled') &&
    !element.closest(OUT_OF_REACH) &&
    getComputedStyle(element).visibility === 'visible' &&
    element.getClientRects().length > 0
  );
}

/** Whether a modal dialog other than command search is open, which the shell's state counts itself. */
export function modalOpen(): boolean {
  return [...document.querySelectorAll(`[aria-modal="true"]:not(${SEARCH})`)].some(available);
}

/** Whether a control has taken the focus that a way back elsewhere must leave it. */
export function focusTakenElsewhere(): boolean {
  const focused = document.activeElement;
  return focused !== document.body && !focused?.closest(SEARCH) && available(focused);
}
