import { useEffect, useId, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { CARD_LEAVE } from '../../../../shared/cards/leave.ts';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import { CardCorner } from '../../cards/frame/CardCorner.tsx';
import type { HeldEntryViewProps } from '../../cards/heldEntryViewProps.ts';
import { Badge } from '../../design/index.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { usePanelKeys } from '../commands/usePanelKeys.ts';
import { pluginHost } from '../host/pluginHost.ts';
import { PanelFrame } from './PanelFrame.tsx';
import { usePanelView } from './usePanelView.ts';
import '../../cards/frame/ResponseCard.css';
import './PanelCardView.css';

/** A card that a panel put up: the app's own head over a page of the panel's. A wide one is as tall as the stage. */
export function PanelCardView({ entry, isShown, onReady, onEscape }: HeldEntryViewProps<'panel-card'>) {
  const { panel: panelId, id, view = '', title = '', data, kept, revision } = entry.panelCard;
  const panels = useSyncExternalStore(pluginHost.subscribe, pluginHost.sidePanels.list);
  const panel = panels.find((each) => each.id === panelId);
  const heading = useId();
  const window = usePanelView(panel?.frame.reads);
  const keys = usePanelKeys(panel);
  const state = useMemo((): PanelViewState => {
    const own = { ...(data !== undefined && { data }), ...(kept !== undefined && { kept }) };
    return { view: window, keys, card: { ...own, revision } };
  }, [window, keys, data, kept, revision]);
  useEffect(() => {
    if (!panel) onReady();
  }, [panel, onReady]);
  const fills = entry.width === 'wide';
  const [isDrawn, setDrawn] = useState(false);
  const body = useFocusHandedOn(isShown && isDrawn);
  return (
    <section
      className="response-card panel-card"
      aria-labelledby={heading}
      data-response-card="panel"
      data-panel-card-fills={fills || undefined}
    >
      <header className="card-head">
        <Badge tone="info">{panel?.title}</Badge>
        <span className="card-meta" dir="auto">
          {panel?.attribution}
        </span>
        <CardCorner
          leave={CARD_LEAVE['window-panel']}
          onLeave={() => shellStore.getState().closePanelCard(panelId, id)}
        />
      </header>
      <h2 id={heading} className="card-title" dir="auto" data-card-title>
        {title}
      </h2>
      <div ref={body} className="panel-card-body" data-card-middle data-card-body data-region-landing>
        {panel && (
          <PanelFrame
            panel={panel}
            card={{ id, view }}
            title={title}
            state={state}
            fills={fills}
            isHeld={!isShown}
            onDrawn={() => {
              setDrawn(true);
              onReady();
            }}
            onEscape={onEscape}
          />
        )}
      </div>
    </section>
  );
}

/**
 * The focus that a card is given goes on to its page, once that can be seen. Whoever leaves the page by Escape stays at the
 * card, where the next Escape closes it.
 */
function useFocusHandedOn(isThere: boolean) {
  const body = useRef<HTMLDivElement>(null);
  const request = useShellStore((state) => state.focusRequest);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request for the focus counts.
  useEffect(() => {
    if (!isThere) return;
    // The stage gives the focus to the card in the same pass, after this.
    const frame = requestAnimationFrame(() => {
      const surface = body.current?.closest('[data-card-surface]');
      if (surface && surface === document.activeElement) body.current?.querySelector('iframe')?.focus();
    });
    return () => cancelAnimationFrame(frame);
  }, [isThere, request]);
  return body;
}
