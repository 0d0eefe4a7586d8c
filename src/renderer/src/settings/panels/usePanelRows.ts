/*
 * Builds the rows that Settings lists for panels, slot by slot, from the registered panels, the
 * app's own panels that are not registered yet, and the saved layout. The hook subscribes to the
 * stores that a row's state is read from, and `stateOf` turns their current values into one word.
 * The order within a slot comes from `arrangementOf`, so the list follows the layout.
 */
import { useSyncExternalStore } from 'react';
import { arrangementOf, PANEL_SLOTS } from '../../../../shared/panels/arrangement.ts';
import type { Layout, PanelPlacement } from '../../../../shared/records/layout.ts';
import { APP_PANEL_FOLDERS } from '../../panels/host/appPanelFolders.ts';
import { type AppPanelGate, sidePanelsOf } from '../../panels/host/gatedPanels.ts';
import { pluginHost } from '../../panels/host/pluginHost.ts';
import type { SidePanel } from '../../panels/host/pluginManifest.ts';
import { isCollapsed, openedBare } from '../../panels/rails/openPanels.ts';
import { panelRail } from '../../panels/rails/panelRail.ts';
import { railFolds } from '../../panels/rails/railFolds.ts';
import { useShellStore } from '../../state/shell.ts';
import { type PanelRowState, panelRowState } from './panelRowState.ts';

export interface PanelRowView {
  readonly panel: SidePanel;
  /**
   * Read while rendering, so it is as fresh as the last change the hook heard of.
   */
  readonly state: PanelRowState;
  /** What it waits for. */
  readonly gate: AppPanelGate | undefined;
}

export interface PanelRowsInSlot {
  readonly slot: PanelPlacement;
  readonly rows: readonly PanelRowView[];
}

/** Every panel that the window knows, as it stands on its rail now, and those that wait for something. */
export function usePanelRows(): {
  readonly known: readonly SidePanel[];
  readonly slots: readonly PanelRowsInSlot[];
} {
  const registered = useSyncExternalStore(pluginHost.subscribe, pluginHost.sidePanels.list);
  const layout = useShellStore((state) => state.layout);
  // An app panel stops waiting once a panel with its id is registered, so no id is listed from
  // both sides.
  const waiting = APP_PANEL_FOLDERS.filter(({ id }) => !registered.some((panel) => panel.id === id));
  const known = [...registered, ...sidePanelsOf(waiting)];
  // Each state is read anew whenever one of them may have changed.
  useSyncExternalStore(
    (listener) =>
      followAll([panelRail, railFolds, openedBare, ...registered.map(({ source }) => source)], listener),
    () => JSON.stringify(registered.map((panel) => stateOf(panel, layout, true))),
  );
  const arrangement = arrangementOf(layout, known);
  return {
    known,
    slots: PANEL_SLOTS.map((slot) => ({
      slot,
      rows: arrangement[slot.x][slot.y].flatMap((id) => {
        // An id in the arrangement without a known panel gets no row.
        const panel = known.find((each) => each.id === id);
        if (!panel) return [];
        // `known` holds the very objects of `registered`, so looking for the object itself tells
        // registered panels from waiting ones.
        const state = stateOf(panel, layout, registered.includes(panel));
        return { panel, state, gate: waiting.find((folder) => folder.id === id)?.gate };
      }),
    })),
  };
}

/**
 * Reads the stores directly, so a caller has to subscribe to them. The hook compares these words
 * as one JSON string, because a new array on each read would count as a change and render without
 * end. A panel that `decides` is empty until its rail entry says it is shown; having no entry
 * counts as not shown.
 */
function stateOf(panel: SidePanel, layout: Layout, present: boolean): PanelRowState {
  const { id, source, decides } = panel;
  // Before there are any folds, nothing is gathered on either side.
  const { left = [], right = [] } = railFolds.get() ?? {};
  return panelRowState({
    hidden: layout.hiddenPanels[id] === true,
    present,
    empty: source.get() === null || (decides && panelRail.get(id)?.shown !== true),
    gathered: [...left, ...right].includes(id),
    collapsed: isCollapsed(panel, layout),
  });
}

interface Followed {
  readonly subscribe: (listener: () => void) => () => void;
}

function followAll(sources: readonly Followed[], listener: () => void): () => void {
  // `subscribe` is called apart from its object, so a source can't rely on `this` in it.
  const ends = sources.map(({ subscribe }) => subscribe(listener));
  return () => {
    for (const end of ends) end();
  };
}
