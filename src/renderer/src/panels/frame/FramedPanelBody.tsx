import { useMemo } from 'react';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { PanelFrame } from './PanelFrame.tsx';
import { usePanelAsks } from './usePanelAsks.ts';
import { usePanelView } from './usePanelView.ts';

/** The body of a panel on its rail. */
export function FramedPanelBody({ panel }: { readonly panel: SidePanel }) {
  const view = usePanelView();
  const asked = usePanelAsks(panel.id);
  const state = useMemo((): PanelViewState => ({ view, keys: {}, ...asked }), [view, asked]);
  return <PanelFrame panel={panel} title={panel.title} state={state} fills={panel.size === 'fill'} />;
}
