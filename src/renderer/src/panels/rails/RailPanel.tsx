/*
 * Draws one panel, header and body, through a portal into a host element that the caller owns and
 * places. React doesn't render that element, so a layout effect writes its hidden state, label and
 * folding marks. Two kinds of folding meet here: isFolded means that the rail has no room and the
 * whole host is hidden, while collapsed leaves the header standing. Dragging the header or
 * pressing keys on the fold button moves the panel through railStore.
 */
import { type KeyboardEvent, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { panelCollapse, panelExpand, panelStillWorking } from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph, IconButton, useRestWords } from '../../design/index.ts';
import { FramedPanelBody } from '../frame/FramedPanelBody.tsx';
import { PanelHeaderButtons } from '../frame/PanelHeaderButtons.tsx';
import { PanelStatusMark } from '../frame/PanelStatusMark.tsx';
import { unheardAsks } from '../frame/panelAsks.ts';
import { type ALWAYS, createPanelSource } from '../host/panelSource.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { FoldedSummary } from './FoldedSummary.tsx';
import { turnPanel } from './openPanels.ts';
import { PanelDragMarks } from './PanelDragMarks.tsx';
import { panelStepOf } from './panelStepOf.ts';
import type { PanelInSlot } from './placeSidePanels.ts';
import { railStore } from './railStore.ts';
import { shownOnRail } from './shownOnRail.ts';
import { usePanelDrag } from './usePanelDrag.ts';

/**
 * Serves panels without a running source; its content stays null, so their dot isn't drawn.
 */
const NEVER = createPanelSource().source;

export interface RailPanelProps extends PanelInSlot {
  readonly host: HTMLElement;
  readonly isShown: boolean;
  /** It stands in the More row; not known before the rails were measured. */
  readonly isFolded: boolean | undefined;
  readonly collapsed: boolean;
  /** Every panel that there is. */
  readonly known: readonly SidePanel[];
}

/** A panel with its header. Folded, only the header stays. */
export function RailPanel({ panel, host, isShown, isFolded, collapsed, known }: RailPanelProps) {
  const { id, title, attribution } = panel;
  // A page of its own begins only once it is seen or asked for something, and then goes on.
  const [hasBegun, setBegun] = useState(false);
  // An ask that waits for this panel starts its page even while the panel is folded away.
  const isAsked = useSyncExternalStore(unheardAsks.subscribe, () => unheardAsks.wait(id));
  // Setting state during render makes React render again at once, and the hasBegun check keeps
  // that from looping. An undefined isFolded doesn't start the page, so a panel that the first
  // measuring folds away isn't loaded for nothing.
  if ((isFolded === false || isAsked) && !hasBegun) setBegun(true);
  const { drag, handle } = usePanelDrag(id, (target) => railStore.move(id, target, known));
  // Runs before the browser paints and, as a child's effect, before the layout effect of Rails,
  // which measures the hosts. Their hidden state and collapsed mark are thus up to date by then.
  useLayoutEffect(() => {
    host.hidden = !isShown || isFolded === true;
    host.toggleAttribute('data-side-panel-folded', isFolded === true);
    host.ariaLabel = title;
    host.toggleAttribute('data-side-panel-collapsed', collapsed);
  }, [host, isShown, isFolded, title, collapsed]);

  // Keys that panelStepOf doesn't know pass through untouched, so Enter and the like can still
  // press the button if it returns undefined for them.
  const step = (event: KeyboardEvent) => {
    const way = panelStepOf(event);
    if (way === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    // The step gets the ids of panels now shown on a rail beside all known ones, read when the key
    // is pressed rather than at render.
    const shown = known.flatMap((each) => (shownOnRail(each.id) ? each.id : []));
    railStore.step(id, way, known, shown);
  };
  const fold = collapsed ? panelExpand({ title }) : panelCollapse({ title });
  return createPortal(
    <>
      <header className="side-panel-header" {...handle}>
        <h2>{title}</h2>
        {attribution !== null && <span data-side-panel-attribution>{attribution}</span>}
        <RunningDot source={panel.running ?? NEVER} />
        {collapsed && <FoldedSummary panel={panel} />}
        <PanelStatusMark id={id} title={title} status={panel.status} />
        <PanelHeaderButtons panel={panel} />
        <IconButton
          label={fold}
          size="sm"
          aria-expanded={!collapsed}
          onClick={() => turnPanel(panel)}
          onKeyDown={step}
        >
          <ChevronGlyph size={14} />
        </IconButton>
      </header>
      {/* A panel that has yet to say whether it shows can say so only while its page runs. */}
      {(!collapsed || !isShown) && (
        <div className="side-panel-body" data-region-landing>
          {hasBegun && <FramedPanelBody panel={panel} />}
        </div>
      )}
      <PanelDragMarks drag={drag} title={title} within={host} />
    </>,
    host,
  );
}

/**
 * Only whether the source holds null matters; any other content lights the dot.
 */
function RunningDot({ source }: { readonly source: typeof ALWAYS | typeof NEVER }) {
  const isRunning = useSyncExternalStore(source.subscribe, source.get) !== null;
  const { trigger, words } = useRestWords<HTMLSpanElement>(panelStillWorking(), { isName: true });
  // This return has to stay below both hooks, since React needs them called in the same order on
  // each render.
  if (!isRunning) return null;
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: Its words show where the keyboard rests, too. */}
      <span {...trigger} role="img" aria-label={panelStillWorking()} tabIndex={0} data-side-panel-running />
      {words}
    </>
  );
}
