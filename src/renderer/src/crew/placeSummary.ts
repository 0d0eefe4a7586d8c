import { CREW_HOVER } from '../../../shared/stage/orbit/crewHover.ts';

/** The least room to whatever stands beside it. */
const EDGE_PX = 12;

/**
 * Puts a summary beside its crewmate, on the side that leads away from the steerwright unless only the other one is clear.
 * Where neither is, it lies over what stands there. It stays on the side on which it opened.
 */
export function placeSummary(element: HTMLElement, mark: HTMLElement): void {
  const zoom = element.currentCSSZoom;
  const [width, height] = [element.offsetWidth * zoom, element.offsetHeight * zoom];
  const { left: x, top: y } = mark.getBoundingClientRect();
  const glyph = Number.parseFloat(mark.style.getPropertyValue('--glyph')) || 0;
  const away = (glyph / 2 + CREW_HOVER.bracketPadPx + CREW_HOVER.leadPx) * zoom;
  const far = away + width + EDGE_PX;
  element.dataset.side ??= sideOf(x, far, mark.parentElement?.getBoundingClientRect().left ?? 0);

  const foot = document.querySelector('[data-prompt-dock]')?.getBoundingClientRect().top ?? innerHeight;
  const top = Math.max(EDGE_PX, Math.min(y - height / 2, foot - EDGE_PX - height));
  element.style.left = `${(element.dataset.side === 'right' ? x + away : x - away - width) / zoom}px`;
  element.style.top = `${top / zoom}px`;
  element.style.setProperty('--crew-line', `${(y - top) / zoom}px`);
}

function sideOf(x: number, far: number, middle: number): 'left' | 'right' {
  const rail = (side: string) => document.querySelector(`[data-rail="${side}"]`)?.getBoundingClientRect();
  const [outward, inward] = x >= middle ? (['right', 'left'] as const) : (['left', 'right'] as const);
  const fits = (side: 'left' | 'right', from: number, to: number) =>
    side === 'right' ? x + far <= to : x - far >= from;
  const isClear = (side: 'left' | 'right') =>
    fits(side, rail('left')?.right ?? 0, rail('right')?.left ?? innerWidth);
  if (isClear(outward)) return outward;
  if (isClear(inward)) return inward;
  return fits(outward, 0, innerWidth) ? outward : inward;
}
