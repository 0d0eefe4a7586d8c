/**
 * What a motion token reads on an element now: milliseconds, pixels or a plain number, and 0 when it is absent. Read
 * when a move starts, so that a person who asks for less motion gets cuts from the next move on.
 */
export function motionToken(element: Element, name: `--${string}`): number {
  const value = getComputedStyle(element).getPropertyValue(name).trim();
  const number = Number.parseFloat(value);
  if (!Number.isFinite(number)) return 0;
  return /\ds$/.test(value) ? number * 1000 : number;
}

/** The curve on which things enter. */
export function motionEase(element: Element): string {
  return getComputedStyle(element).getPropertyValue('--ease-out').trim() || 'ease-out';
}
