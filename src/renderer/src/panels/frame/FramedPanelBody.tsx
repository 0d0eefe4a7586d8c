import { useCallback, useEffect, useMemo } from 'react';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import { usePanelKeys } from '../commands/usePanelKeys.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { PanelFrame } from './PanelFrame.tsx';
import { type PanelBody, panelBodies } from './panelBodies.ts';
import { usePanelAsks } from './usePanelAsks.ts';
import { usePanelView } from './usePanelView.ts';

/** The body of a panel as it stands on a rail. */
export function FramedPanelBody({ panel }: { readonly panel: SidePanel }) {
  const { id, title, size, frame } = panel;
  const { version, draft = false } = frame;
  const view = usePanelView(frame.reads);
  const keys = usePanelKeys(panel);
  const asked = usePanelAsks(id, version, !draft);
  const state = useMemo((): PanelViewState => ({ view, keys, ...asked }), [view, keys, asked]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version begins anew.
  useEffect(() => {
    panelBodies.change(id, draft, { state: 'loading' });
    return () => panelBodies.forget(id, draft);
  }, [id, draft, version]);
  const note = useCallback((body: Partial<PanelBody>) => panelBodies.change(id, draft, body), [id, draft]);
  return (
    <PanelFrame
      // What failed in one version is no matter of the next.
      key={version}
      panel={panel}
      title={title}
      state={state}
      fills={size === 'fill'}
      onBody={note}
    />
  );
}
