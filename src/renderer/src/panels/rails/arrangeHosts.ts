import type { PanelInSlot } from './placeSidePanels.ts';

/**
 * Puts the elements of panels on a rail in this order. An element that stands in the page already
 * is moved as it is: a frame in it doesn't load anew, and what has the focus keeps it.
 */
export function arrangeHosts(rail: Element, hosts: readonly Element[]): void {
  hosts.forEach((host, place) => {
    const next = rail.children[place] ?? null;
    if (next === host) return;
    if (host.isConnected && 'moveBefore' in rail) rail.moveBefore(host, next);
    else rail.insertBefore(host, next);
  });
}

/** The element that a panel is drawn in for as long as the window shows it, wherever that stands. */
export function createHost(id: string): HTMLElement {
  const host = document.createElement('section');
  host.dataset.sidePanel = id;
  host.dataset.windowRegion = `panel:${id}`;
  return host;
}

/** The element of something on a rail that is no panel. */
export function createRailPart(part: string): HTMLElement {
  const host = document.createElement('div');
  host.dataset.railPart = part;
  host.dataset.windowRegion = `panel:${part}`;
  return host;
}

export function markSlot(host: HTMLElement, { panel, slot }: PanelInSlot): void {
  host.dataset.sidePanelPlacementY = slot.y;
  if (panel.size === 'fill') host.dataset.sidePanelSize = 'fill';
}
