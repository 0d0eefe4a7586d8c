import { arrangementOf } from '../../../../shared/panels/arrangement.ts';
import type { Layout, PanelPlacement } from '../../../../shared/records/layout.ts';
import type { SidePanel } from '../host/pluginManifest.ts';

/** A panel in the slot where it stands now. */
export interface PanelInSlot {
  readonly panel: SidePanel;
  readonly slot: PanelPlacement;
}

/** The panels of each rail from top to bottom, without hidden ones and ids that no panel has. */
export function placeSidePanels(
  panels: readonly SidePanel[],
  layout: Layout,
): Readonly<Record<PanelPlacement['x'], readonly PanelInSlot[]>> {
  const arrangement = arrangementOf(layout, panels);
  const onRail = (x: PanelPlacement['x']) =>
    (['top', 'bottom'] as const).flatMap((y) =>
      arrangement[x][y].flatMap((id) => {
        const panel = layout.hiddenPanels[id] ? undefined : panels.find((each) => each.id === id);
        return panel ? { panel, slot: { x, y } } : [];
      }),
    );
  return { left: onRail('left'), right: onRail('right') };
}
