/*
 * Draws the line beside a folded panel's title from the panel's own summary source, or else from
 * the summary noted on the rail. The age appears only when the panel's own summary carries a time.
 */
import { useSyncExternalStore } from 'react';
import { feedRelativeAge } from '../../../../shared/words/relativeAge.ts';
import { useNow } from '../../taskFacts/useNow.ts';
import { createPanelSource, type PanelSummary } from '../host/panelSource.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { panelRail } from './panelRail.ts';

/**
 * One shared source for panels without a summary; made inside the component, it would cause a new
 * subscription on each render.
 */
const NOTHING = createPanelSource<PanelSummary>().source;

/** What the header of a folded panel says beside its title. */
export function FoldedSummary({ panel: { id, summary = NOTHING } }: { readonly panel: SidePanel }) {
  const newest = useSyncExternalStore(summary.subscribe, summary.get);
  const said = useSyncExternalStore(panelRail.subscribe, () => panelRail.get(id)?.summary);
  const now = useNow();
  return (
    <span className="side-panel-summary">
      <span dir="auto">{newest?.text ?? said}</span>
      {newest?.at !== undefined && <time>{feedRelativeAge(newest.at, now)}</time>}
    </span>
  );
}
