/** Who gets the window's keys: its commands, or the keyboard settings while they record one. */
export type WindowKeys = 'commands' | 'recording';

/** Shows on the page's root where keys go, for whoever looks at the window from outside. */
export function markWindowKeys(keys: WindowKeys | null): void {
  if (keys) document.documentElement.dataset.windowKeys = keys;
  else delete document.documentElement.dataset.windowKeys;
}
