/**
 * Moves the focus as a key does, with its ring. For keys that the page itself never hears, since the program takes
 * them first: the browser would take the move for a script's own and draw no ring.
 */
export function focusWithRing(element: HTMLElement, options: FocusOptions = {}): void {
  const withRing: FocusOptions & { readonly focusVisible: boolean } = { ...options, focusVisible: true };
  element.focus(withRing);
}
