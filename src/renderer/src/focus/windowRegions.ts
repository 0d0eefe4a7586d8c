import { focusWithRing } from '../design/index.ts';
import { available } from './available.ts';

/** A part of the window that the focus moves between; it is marked `data-window-region` with its name. */
const REGION = '[data-window-region]';
/** A part of a region that takes the focus before what stands above it. */
const LANDING = '[data-region-landing]';
/** Told by a region that has been given the focus as a whole. */
export const REGION_REACHED = 'region-reached';
const TAB_STOP = 'a[href], button, input, select, textarea, iframe, summary, [contenteditable], [tabindex]';

export type RegionMove = 'next' | 'previous' | 'left' | 'right' | 'up' | 'down';

/** The part of the window that an element is in. */
export function regionOf(element: Element | null): Element | null {
  return element?.closest(REGION) ?? null;
}

/** Whether there is any part to move to. */
export function hasRegions(): boolean {
  return regionsNow().length > 0;
}

/** Moves the focus to another part of the window: round all of them in their order, or to the one on that side. */
export function moveToRegion(move: RegionMove): void {
  const regions = regionsNow();
  const current = regionOf(document.activeElement);
  const place = current ? regions.indexOf(current) : -1;
  const region =
    move === 'next'
      ? regions[(place + 1) % regions.length]
      : move === 'previous'
        ? regions.at(place < 0 ? -1 : place - 1)
        : current && regionBeside(current, regions, move);
  if (region && region !== current) focusRegion(region);
}

/** Puts the focus in a part of the window, and answers whether it is there to take it. */
export function focusRegion(region: Element | string): boolean {
  const element =
    typeof region === 'string'
      ? document.querySelector(`[data-window-region="${CSS.escape(region)}"]`)
      : region;
  const landing = element && landingIn(element);
  if (!landing) return false;
  focusWithRing(landing);
  const isThere = document.activeElement === landing;
  if (isThere) element.dispatchEvent(new CustomEvent(REGION_REACHED, { bubbles: true }));
  return isThere;
}

function regionsNow(): readonly Element[] {
  return [...document.querySelectorAll(REGION)].filter((region) => landingIn(region) !== undefined);
}

/** A part that takes the focus whole, or its first Tab stop. */
function landingIn(region: Element): HTMLElement | undefined {
  const inside = [region.querySelector(LANDING), region].flatMap((part) => [
    ...(part?.querySelectorAll<HTMLElement>(TAB_STOP) ?? []),
  ]);
  const candidates = region.hasAttribute('tabindex') ? [region] : inside;
  return candidates.filter(available).find((element) => element === region || element.tabIndex >= 0);
}

/** The nearest part whose middle lies on that side. */
function regionBeside(
  current: Element,
  regions: readonly Element[],
  side: Exclude<RegionMove, 'next' | 'previous'>,
): Element | undefined {
  const from = middleOf(current);
  const distances = regions
    .filter((region) => region !== current)
    .map((region) => {
      const { x, y } = middleOf(region);
      const along = { left: from.x - x, right: x - from.x, up: from.y - y, down: y - from.y }[side];
      const across = Math.abs(side === 'left' || side === 'right' ? y - from.y : x - from.x);
      return { region, along, distance: along + 2 * across };
    })
    .filter(({ along }) => along > 1);
  return distances.toSorted((one, other) => one.distance - other.distance)[0]?.region;
}

function middleOf(element: Element): { readonly x: number; readonly y: number } {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
}
