/*
 * Works out which panels stand on which rail, draws each into a lasting host element, and then
 * puts those elements in order in the page. Rendering only fills the hosts; the layout effect
 * places them, drops those no longer used and measures which panels fit. The measured folds come
 * back through railFolds and cause another render, which adds or removes the More row. Keeping the
 * hosts in a ref lets a panel change rails without being mounted anew.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { CREATE_PANEL_ID } from '../../../../shared/panels/panelId.ts';
import { useShellStore } from '../../state/shell.ts';
import { ONLY_SUMMARY, type PanelSource } from '../host/panelSource.ts';
import { pluginHost } from '../host/pluginHost.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { arrangeHosts, createHost, createRailPart, markSlot } from './arrangeHosts.ts';
import { CreatePanelSlot, useCreatePanelSlot } from './CreatePanelSlot.tsx';
import { followMessageSize, keepMessageClear } from './keepMessageClear.ts';
import { isCollapsed, openedBare } from './openPanels.ts';
import { panelRail } from './panelRail.ts';
import { type PanelInSlot, placeSidePanels } from './placeSidePanels.ts';
import { RailMore } from './RailMore.tsx';
import { RailPanel } from './RailPanel.tsx';
import { measureFolds, railFolds } from './railFolds.ts';
import './rails.css';

const SIDES = ['left', 'right'] as const;
type Side = (typeof SIDES)[number];

/**
 * The panels on the window's two rails. Each is drawn in an element of its own, which is moved whole: a panel that changes
 * its place goes on as it is.
 */
export function Rails() {
  const panels = useSyncExternalStore(pluginHost.subscribe, pluginHost.sidePanels.list);
  const layout = useShellStore((state) => state.layout);
  const filled = useFilledPanels(panels);
  const rails = useMemo(() => placeSidePanels(filled, layout), [filled, layout]);
  const folds = useSyncExternalStore(railFolds.subscribe, railFolds.get);
  const hasSlot = useCreatePanelSlot();
  // The value isn't used; the subscription draws the rails again when it changes, so that
  // isCollapsed is asked anew.
  useSyncExternalStore(openedBare.subscribe, openedBare.get);
  const hosts = useRef(new Map<string, HTMLElement>());
  // Gives the same element for an id as long as it stays in the map; create matters only on the
  // first call.
  const hostOf = (id: string, create = createHost) => {
    const host = hosts.current.get(id) ?? create(id);
    hosts.current.set(id, host);
    return host;
  };
  // Sorted by id, not by place, so moving a panel doesn't reorder React's children: with b on the
  // left and a on the right the order is a, b, and it stays so after they swap.
  const drawn = [...rails.left, ...rails.right].toSorted((one, other) =>
    one.panel.id < other.panel.id ? -1 : 1,
  );
  // Before the first measuring folds is null and nothing counts as folded.
  const foldedOn = (side: Side) =>
    rails[side].flatMap(({ panel }) => (folds?.[side].includes(panel.id) ? panel : []));
  const partsOf = (side: Side) => ({
    first: hasSlot && side === 'left' ? [hostOf(CREATE_PANEL_ID, createRailPart)] : [],
    last: foldedOn(side).length > 0 ? [hostOf(moreOf(side), createRailPart)] : [],
  });

  // As an effect event it reads the rails and layout of the latest render, even when an observer
  // set up earlier calls it.
  const makeRoom = useEffectEvent(() => {
    keepMessageClear();
    const shownOn = (side: Side) => rails[side].filter(isShown).map(({ panel }) => hostOf(panel.id));
    measureFolds({ left: shownOn('left'), right: shownOn('right') }, layout.morePick);
  });
  // Has no dependency list, so it runs after every commit and brings the page in line with what
  // was just drawn.
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    const used = new Set<HTMLElement>();
    for (const side of SIDES) {
      const { first, last } = partsOf(side);
      for (const inSlot of rails[side]) markSlot(hostOf(inSlot.panel.id), inSlot);
      const all = [...first, ...rails[side].map(({ panel }) => hostOf(panel.id)), ...last];
      for (const host of all) used.add(host);
      const rail = document.querySelector(`[data-rail="${side}"]`);
      if (rail) arrangeHosts(rail, all);
      const isOpen = (inSlot: PanelInSlot) => isShown(inSlot) && !isCollapsed(inSlot.panel, layout);
      // Folded headers leave a card its room.
      if (first.length > 0 || rails[side].some(isOpen))
        style.setProperty(`--rail-docked-${side}`, 'var(--rail-width)');
      else style.removeProperty(`--rail-docked-${side}`);
    }
    // Drops hosts that neither rail used this time. That includes a More host which the render
    // below made for a side with nothing folded; the next render makes it again. Removing an entry
    // from a Map while walking it is well defined.
    for (const [id, host] of hosts.current) {
      if (used.has(host)) continue;
      host.remove();
      hosts.current.delete(id);
      panelRail.forget(id);
    }
    // Comes last, since sizes can be measured only once the hosts stand in their places.
    makeRoom();
  });
  useEffect(() => followMessageSize(makeRoom), []);
  // Set up again after each render, so it watches the hosts that are drawn now. A panel that grows
  // can push another off the rail.
  useEffect(() => {
    const sizes = new ResizeObserver(() => makeRoom());
    for (const { panel } of drawn) sizes.observe(hostOf(panel.id));
    return () => sizes.disconnect();
  });

  return (
    <>
      {hasSlot && <CreatePanelSlot host={hostOf(CREATE_PANEL_ID, createRailPart)} />}
      {drawn.map((inSlot) => (
        <RailPanel
          key={inSlot.panel.id}
          {...inSlot}
          host={hostOf(inSlot.panel.id)}
          isShown={isShown(inSlot)}
          isFolded={folds?.[inSlot.slot.x].includes(inSlot.panel.id)}
          collapsed={isCollapsed(inSlot.panel, layout)}
          known={panels}
        />
      ))}
      {SIDES.map((side) => {
        const folded = foldedOn(side);
        const host = hostOf(moreOf(side), createRailPart);
        return folded.length > 0 && <RailMore key={side} host={host} folded={folded} known={panels} />;
      })}
    </>
  );
}

function moreOf(side: Side): string {
  return `more-${side}`;
}

/** A panel that decides for itself is drawn out of sight until it wants to be seen. */
function isShown({ panel }: PanelInSlot): boolean {
  return !panel.decides || panelRail.get(panel.id)?.shown === true;
}

/** The panels that have something to show. They are drawn again when one of them says something of its place, too. */
function useFilledPanels(panels: readonly SidePanel[]): readonly SidePanel[] {
  // Memoized so that subscribe keeps its identity until the panels change; otherwise each render
  // would subscribe to all sources again.
  const [subscribe, snapshot] = useMemo(() => {
    const listen = (listener: () => void) => {
      const ends = [panelRail, ...panels.map(({ source }) => source)].map((each) => each.subscribe(listener));
      return () => {
        for (const end of ends) end();
      };
    };
    // A string, because useSyncExternalStore compares snapshots by identity and a new array each
    // time would never settle. One panel with content that hasn't spoken of its place gives
    // [[true,null]], and [[true,true]] once it is shown.
    const state = () =>
      JSON.stringify(panels.map(({ id, source }) => [contentIn(source), panelRail.get(id)?.shown]));
    return [listen, state];
  }, [panels]);
  const now = useSyncExternalStore(subscribe, snapshot);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the sources hold is read anew with each change.
  return useMemo(() => panels.filter(({ source }) => source.get() !== null), [panels, now]);
}

/** What of a panel's content says how it stands on its rail. */
function contentIn({ get }: PanelSource): unknown {
  // Content is reduced to whether there is any, so swapping one content for another doesn't redraw
  // the rails. ONLY_SUMMARY is kept apart, as it changes how the panel stands.
  const content = get();
  return content === ONLY_SUMMARY ? content : content !== null;
}
