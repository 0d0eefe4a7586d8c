import type { PanelPlacement } from '../../../../shared/records/layout.ts';
import type { DropTarget } from '../../panels/rails/dropTargets.ts';

/** How the list of a slot is marked, for the places where a held row can be let go. */
export function slotName({ x, y }: PanelPlacement): string {
  return `${x} ${y}`;
}

/** Every place among the rows of Settings for the panel that is held: above each other row, and at the end of each slot. */
export function rowTargets(panelId: string): readonly DropTarget[] {
  return [...document.querySelectorAll<HTMLElement>('[data-panels-slot]')].flatMap((list) => {
    const [x, y] = list.dataset.panelsSlot?.split(' ') ?? [];
    const slot: PanelPlacement = { x: x === 'left' ? 'left' : 'right', y: y === 'top' ? 'top' : 'bottom' };
    const { left, width, top, bottom } = list.getBoundingClientRect();
    const others = [...list.querySelectorAll<HTMLElement>('[data-panels-row]')].filter(
      ({ dataset }) => dataset.panelsRow !== panelId,
    );
    const end =
      others.length > 0
        ? { left, width, top: bottom, height: 0 }
        : { left, width, top, height: bottom - top };
    return [
      ...others.map((row) => ({
        ...slot,
        above: row.dataset.panelsRow,
        box: { left, width, top: row.getBoundingClientRect().top, height: 0 },
      })),
      { ...slot, box: end },
    ];
  });
}
