import { isPanelFolded } from '../../../../shared/panels/appPanels.ts';
import type { Layout } from '../../../../shared/records/layout.ts';
import { createPanelSource, ONLY_SUMMARY } from '../host/panelSource.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { railStore } from './railStore.ts';

type Opened = Pick<SidePanel, 'id' | 'source'>;

const opened = createPanelSource<readonly string[]>([]);

/** The panels with nothing to show but their summary that the captain opened all the same. No other window hears of it. */
export const openedBare = opened.source;

/** Whether the captain sees only the header: they folded the panel, or it has nothing to show but its summary. */
export function isCollapsed(panel: Opened, layout: Pick<Layout, 'collapsedPanels'>): boolean {
  return isPanelFolded(layout, panel.id) || (isBare(panel) && !openedIds().includes(panel.id));
}

/** Opens a panel, whatever it has to show. */
export function openPanel(panel: Opened): void {
  const { id } = panel;
  if (railStore.isCollapsed(id)) railStore.toggleCollapsed(id);
  if (!isBare(panel) || openedIds().includes(id)) return;
  opened.set([...openedIds(), id]);
  // Once it has had something to show, it stands folded again when that is gone.
  const end = panel.source.subscribe(() => {
    if (isBare(panel)) return;
    end();
    foldBare(id);
  });
}

/** Opens a panel, or folds it to its header. */
export function turnPanel(panel: Opened): void {
  const { id } = panel;
  if (!isBare(panel)) railStore.toggleCollapsed(id);
  else if (railStore.isCollapsed(id) || !openedIds().includes(id)) openPanel(panel);
  else foldBare(id);
}

function foldBare(id: string): void {
  opened.set(openedIds().filter((each) => each !== id));
}

function isBare({ source }: Opened): boolean {
  return source.get() === ONLY_SUMMARY;
}

function openedIds(): readonly string[] {
  return openedBare.get() ?? [];
}
