const GAP = 12;
const SHOWN = ':scope > [data-side-panel]:not([hidden])';

/**
 * Keeps the rails and the main message apart where the window is too narrow for them side by side: the message stands on
 * folded headers, and a rail with an open panel ends above the message and its lane.
 */
export function keepMessageClear(): void {
  const dock = document.querySelector('[data-prompt-dock]');
  if (!dock) return;
  const { style } = document.documentElement;
  const zoom = document.body.currentCSSZoom;
  const message = dock.getBoundingClientRect();
  const above: HTMLElement[] = [];
  let headers = 0;
  for (const rail of document.querySelectorAll<HTMLElement>('[data-rail]')) {
    const panels = [...rail.querySelectorAll<HTMLElement>(SHOWN)];
    const { left, right } = rail.getBoundingClientRect();
    const isOpen = panels.some((panel) => !panel.hasAttribute('data-side-panel-collapsed'));
    const meets = left < message.right && right > message.left;
    if (meets && isOpen) above.push(rail);
    else rail.style.paddingBottom = '';
    const first = panels.find(({ dataset }) => dataset.sidePanelPlacementY === 'bottom');
    if (meets && !isOpen && first) {
      headers = Math.max(headers, innerHeight - first.getBoundingClientRect().top);
    }
  }
  if (headers > 0) style.setProperty('--prompt-panels', `${headers / zoom + GAP}px`);
  else style.removeProperty('--prompt-panels');
  // Only now does the message stand where it will.
  const room = (innerHeight - dock.getBoundingClientRect().top) / zoom;
  for (const rail of above) rail.style.paddingBottom = `${room + GAP}px`;
}

/** Calls the listener whenever the window or the message changes its size, until the returned function is called. */
export function followMessageSize(listener: () => void): () => void {
  const dock = document.querySelector('[data-prompt-dock]');
  const sizes = new ResizeObserver(listener);
  if (dock) sizes.observe(dock);
  addEventListener('resize', listener);
  return () => {
    sizes.disconnect();
    removeEventListener('resize', listener);
  };
}
