import { isPanelFolded } from '../../../../shared/panels/appPanels.ts';
import {
  arrangementOf,
  movePanel,
  type PanelArrangement,
  type PanelStep,
  type PanelTarget,
  type PlacedPanel,
  pickToEdge,
  stepPanel,
  withArrangement,
  withDefaultPlaces,
} from '../../../../shared/panels/arrangement.ts';
import type { Layout } from '../../../../shared/records/layout.ts';
import type { LayoutSlice } from '../../state/layoutSlice.ts';
import { shellStore } from '../../state/shell.ts';

/** Changes where panels stand, in this window at once and in every other one as soon as it is saved. */
export const railStore = createRailStore(shellStore);

export function createRailStore(shell: { getState(): Pick<LayoutSlice, 'layout' | 'changeLayout'> }) {
  const change = (make: (layout: Layout) => Layout) => void shell.getState().changeLayout(make);
  const arrange = (known: readonly PlacedPanel[], make: (now: PanelArrangement) => PanelArrangement) =>
    change((layout) => withArrangement(layout, known, make(arrangementOf(layout, known))));
  const isCollapsed = (id: string) => isPanelFolded(shell.getState().layout, id);
  return {
    isCollapsed,
    toggleCollapsed(id: string): void {
      const collapsed = !isCollapsed(id);
      change((layout) => ({
        ...layout,
        collapsedPanels: { ...layout.collapsedPanels, [id]: collapsed },
      }));
    },
    show: (id: string): void =>
      change(({ hiddenPanels: { [id]: _, ...hiddenPanels }, ...layout }) => ({ ...layout, hiddenPanels })),
    hide: (id: string): void =>
      change((layout) => ({ ...layout, hiddenPanels: { ...layout.hiddenPanels, [id]: true } })),
    /** `known` is every panel that there is, hidden ones too. */
    move: (id: string, target: PanelTarget, known: readonly PlacedPanel[]): void =>
      arrange(known, (now) => movePanel(now, id, target)),
    /** Takes a panel out of the More row of its rail for good. */
    pick: (id: string, known: readonly PlacedPanel[]): void =>
      change((layout) => ({
        ...withArrangement(layout, known, pickToEdge(arrangementOf(layout, known), id)),
        morePick: id,
      })),
    /** Puts every panel back where it asks to be. */
    reset: (): void => change(withDefaultPlaces),
    /** Moves a panel past the next one that is `listed`. Answers whether there was anywhere to go. */
    step(id: string, step: PanelStep, known: readonly PlacedPanel[], listed: readonly string[]): boolean {
      const now = arrangementOf(shell.getState().layout, known);
      if (stepPanel(now, id, step, listed) === now) return false;
      arrange(known, (arrangement) => stepPanel(arrangement, id, step, listed));
      return true;
    },
  };
}
