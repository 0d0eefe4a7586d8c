import type { PanelTarget } from '../../../../shared/panels/arrangement.ts';
import type { PanelPlacement } from '../../../../shared/records/layout.ts';

/** A place where a held panel can be let go, with the box that marks it, in the window's pixels; a line has no height. */
export interface DropTarget extends PanelTarget {
  readonly box: {
    readonly left: number;
    readonly top: number;
    readonly width: number;
    readonly height: number;
  };
}

const SIDES = ['left', 'right'] as const;
const GAP = 6;
/** Where a rail begins. */
const TOP = 64;
const HEADER = 40;

/** Every place on both rails for the panel that is held. */
export function railTargets(panelId: string): readonly DropTarget[] {
  return SIDES.flatMap((x) => {
    const sections = [...document.querySelectorAll<HTMLElement>(`[data-rail="${x}"] > [data-side-panel]`)];
    const shown = sections.filter(({ hidden, dataset }) => !hidden && dataset.sidePanel !== panelId);
    return shown.length === 0
      ? railZones(x)
      : [...head(x, shown[0]), ...shown.flatMap((section, place) => beside(x, section, shown[place + 1]))];
  });
}

/** The two places of a rail that holds nothing else. */
export function railZones(x: PanelPlacement['x']): readonly DropTarget[] {
  const zoom = document.body.currentCSSZoom;
  const [top, side, gap] = [TOP * zoom, 12 * zoom, 12 * zoom];
  const width = Math.max(300 * zoom, innerWidth / 5) - 2 * side;
  const height = (innerHeight - top - 16 * zoom - gap) / 2;
  const box = { left: x === 'left' ? side : innerWidth - side - width, width, height };
  return [
    { x, y: 'top', box: { ...box, top } },
    { x, y: 'bottom', box: { ...box, top: top + height + gap } },
  ];
}

/** The target that is nearest to the pointer: in the column next to it, and there by height. */
export function targetAt(
  targets: readonly DropTarget[],
  pointer: { readonly x: number; readonly y: number },
): DropTarget | undefined {
  const beside = ({ box }: DropTarget) => Math.abs(box.left + box.width / 2 - pointer.x);
  const distance = ({ box }: DropTarget) =>
    Math.max(box.top - pointer.y, pointer.y - box.top - box.height, 0);
  const column = nearest(targets, beside);
  return nearest(
    targets.filter(({ x }) => x === column?.x),
    distance,
  );
}

function nearest(
  targets: readonly DropTarget[],
  distance: (target: DropTarget) => number,
): DropTarget | undefined {
  return targets.reduce<DropTarget | undefined>(
    (best, target) => (best && distance(best) <= distance(target) ? best : target),
    undefined,
  );
}

/** The top of a rail whose panels all stand at its foot. */
function head(x: PanelPlacement['x'], first: HTMLElement | undefined): readonly DropTarget[] {
  if (!first || slotOf(first) === 'top') return [];
  const zoom = document.body.currentCSSZoom;
  const { left, width, top } = first.getBoundingClientRect();
  const box = { left, width, top: TOP * zoom - GAP, height: 0 };
  return top - box.top < HEADER * zoom ? [] : [{ x, y: 'top', box }];
}

/** Above a panel, and below it where its slot ends there. */
function beside(
  x: PanelPlacement['x'],
  section: HTMLElement,
  next: HTMLElement | undefined,
): readonly DropTarget[] {
  const { left, width, top, bottom } = section.getBoundingClientRect();
  const y = slotOf(section);
  const above = { x, y, above: section.dataset.sidePanel, box: { left, width, top: top - GAP, height: 0 } };
  if (next && slotOf(next) === y) return [above];
  const end = { x, y, box: { left, width, top: bottom + GAP, height: 0 } };
  const isLast = !next && y === 'top';
  const foot = { x, y: 'bottom', box: { left, width, top: innerHeight - 16, height: 0 } } as const;
  return isLast ? [above, end, foot] : [above, end];
}

function slotOf({ dataset }: HTMLElement): PanelPlacement['y'] {
  return dataset.sidePanelPlacementY === 'bottom' ? 'bottom' : 'top';
}
