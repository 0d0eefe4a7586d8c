import { useMemo, useRef, useState } from 'react';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import { panelUnresponsive } from '../../../../shared/i18n/messages.ts';
import type { PanelWindow } from '../../../../shared/panels/contract.ts';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import { Empty } from '../../design/index.ts';
import { type FrameContent, FrameView } from '../../frameRealm/FrameView.tsx';
import type { FrameMountSpec } from '../../frameRealm/frameController.ts';
import { frameLook } from '../../frameRealm/frameLook.ts';
import { useShellStore } from '../../state/shell.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { frameHome } from './frameHome.ts';
import { panelActionsOf, runPanelAction } from './panelActionsOf.ts';
import { panelViewOf } from './panelView.ts';

/** A panel's page, in a frame that is granted what its manifest declares and nothing else. */
export function FramedPanelBody({ panel }: { readonly panel: SidePanel }) {
  const { id, title, size, frame } = panel;
  const fills = size === 'fill';
  const { theme, colors } = useShellStore((state) => frameLook(state.appearance));
  const view = usePanelView();
  const [fault, setFault] = useState<string>();
  const asked = JSON.stringify({ kind: 'panel', id, ...frame, ...(fills && { fill: true }) });
  const content = useMemo((): FrameContent => ({ serve: () => mount(JSON.parse(asked)) }), [asked]);
  const state = useMemo((): PanelViewState => ({ view, keys: {}, asks: {}, askedBy: {}, focus: 0 }), [view]);
  const actions = panelActionsOf(panel);
  const spec: FrameMountSpec = {
    pluginId: id,
    reads: frame.reads,
    grant: { sql: frame.sql },
    store: { extensionId: id, ...(frame.draft && { draft: true }) },
    actions: Object.keys(actions),
    onAction: (action, value) => runPanelAction(actions, action, value),
    onUnresponsive: () => setFault(panelUnresponsive()),
  };
  if (fault !== undefined) return <Empty>{fault}</Empty>;
  return (
    <FrameView
      content={content}
      spec={spec}
      title={title}
      theme={theme}
      colors={colors}
      width="panel"
      isHeld={false}
      minHeight={0}
      fills={fills}
      state={state}
      home={frameHome}
      onRefused={(error) => setFault(error instanceof Error ? error.message : String(error))}
    />
  );
}

/** The same view for as long as nothing in it changes. */
function usePanelView(): PanelWindow {
  const last = useRef<PanelWindow>(undefined);
  return useShellStore((state) => {
    const now = panelViewOf(state);
    if (!last.current || !sameValue(last.current, now)) last.current = now;
    return last.current;
  });
}

async function mount(request: Parameters<typeof ambrovex.plugins.mountFrame>[0]) {
  const { mountId, url } = await ambrovex.plugins.mountFrame(request);
  return { address: url, letGo: () => void ambrovex.plugins.unmountFrame(mountId) };
}
