/** Whether a person sees the panel on its rail now, folded to its header or not. */
export function shownOnRail(id: string): boolean {
  return document.querySelector(`[data-rail] > [data-side-panel="${CSS.escape(id)}"]:not([hidden])`) !== null;
}
