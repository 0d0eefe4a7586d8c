import { CREATE_PANEL_ID } from '../../../../shared/panels/panelId.ts';
import type { PanelPlacement } from '../../../../shared/records/layout.ts';
import { createPanelSource } from '../host/panelSource.ts';

const GAP_PX = 12;
/** A folded panel's header, and the More row. */
const HEADER_PX = 40;
/** An open panel that has more to show gives way down to this height, and no further. */
const OPEN_MIN_PX = 120;

type Side = PanelPlacement['x'];

export interface PanelInRail {
  readonly id: string;
  readonly y: PanelPlacement['y'];
  /** The least height that it is worth drawing with. */
  readonly height: number;
}

/**
 * The panels that a rail has no room for. Those at the window's edge stay, the top ones of its top and the lowest of its
 * foot, and before them the one that the captain picked.
 */
export function panelsToFold(
  panels: readonly PanelInRail[],
  room: number,
  morePick: string | undefined,
): readonly string[] {
  const whole = panels.reduce((sum, { height }) => sum + height + GAP_PX, -GAP_PX);
  if (whole <= room) return [];
  const fromEdge = (panel: PanelInRail) => {
    if (panel.id === morePick) return -1;
    const slot = panels.filter(({ y }) => y === panel.y);
    return panel.y === 'top' ? slot.indexOf(panel) : slot.length - 1 - slot.indexOf(panel);
  };
  let left = room - HEADER_PX;
  return panels
    .toSorted((one, other) => fromEdge(one) - fromEdge(other))
    .filter(({ height }, place) => {
      const isFolded = place > 0 && height + GAP_PX > left;
      if (!isFolded) left -= height + GAP_PX;
      return isFolded;
    })
    .map(({ id }) => id);
}

const folds = createPanelSource<Readonly<Record<Side, readonly string[]>>>();

/** Which panels stand in the More row of their rail now. It holds nothing until the rails were measured. */
export const railFolds = folds.source;

/** The heights that panels had when they were last seen open. */
const seen = new WeakMap<Element, number>();

/** Measures both rails for the elements of the panels that would stand on them. */
export function measureFolds(
  panels: Readonly<Record<Side, readonly HTMLElement[]>>,
  morePick: string | undefined,
): void {
  const measured = { left: foldsOn('left'), right: foldsOn('right') };
  const before = folds.source.get();
  if (JSON.stringify(before) !== JSON.stringify(measured)) folds.set(measured);

  function foldsOn(side: Side): readonly string[] {
    const rail = document.querySelector(`[data-rail="${side}"]`);
    if (!rail || panels[side].length === 0) return [];
    // A rail that nothing stands on yet has no padding of its own.
    const { paddingTop, paddingBottom } = getComputedStyle(rail);
    const padding = Number.parseFloat(paddingTop) + Number.parseFloat(paddingBottom);
    const slot = rail.querySelector(`[data-rail-part="${CREATE_PANEL_ID}"]`);
    const taken = padding + (slot ? slot.clientHeight + GAP_PX : 0);
    return panelsToFold(panels[side].map(inRail), rail.clientHeight - taken, morePick);
  }
}

function inRail(host: HTMLElement): PanelInRail {
  const { sidePanel: id = '', sidePanelPlacementY } = host.dataset;
  return { id, y: sidePanelPlacementY === 'bottom' ? 'bottom' : 'top', height: heightOf(host) };
}

function heightOf(host: HTMLElement): number {
  if (host.hasAttribute('data-side-panel-collapsed')) return HEADER_PX;
  const content = host.querySelector('.side-panel-body > *');
  // What isn't drawn yet may need all of it.
  if (content && content.clientHeight > 0 && content.parentElement && host.dataset.sidePanelSize !== 'fill')
    seen.set(host, HEADER_PX + content.parentElement.scrollHeight);
  return Math.min(OPEN_MIN_PX, seen.get(host) ?? OPEN_MIN_PX);
}
