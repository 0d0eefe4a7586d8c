/** The keys that a crewmate may press, spelled as commands and answers spell them. */
export const BROWSER_KEYS = [
  ...['Enter', 'Tab', 'Escape', 'Backspace', 'Delete', 'Space'],
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
  ...['PageUp', 'PageDown', 'Home', 'End'],
] as const;
export type BrowserKey = (typeof BROWSER_KEYS)[number];

export const SCROLL_DIRECTIONS = ['up', 'down', 'top', 'bottom'] as const;
export type ScrollDirection = (typeof SCROLL_DIRECTIONS)[number];
