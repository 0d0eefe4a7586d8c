import { useEffect, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { useShellStore } from '../../state/shell.ts';
import { pluginHost } from '../host/pluginHost.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { arrangeHosts, createHost, markSlot } from './arrangeHosts.ts';
import { followMessageSize, keepMessageClear } from './keepMessageClear.ts';
import { panelRail } from './panelRail.ts';
import { type PanelInSlot, placeSidePanels } from './placeSidePanels.ts';
import { RailPanel } from './RailPanel.tsx';
import './rails.css';

const SIDES = ['left', 'right'] as const;

/**
 * The panels on the window's two rails. Each is drawn in an element of its own, which is moved whole: a panel that changes
 * its place goes on as it is.
 */
export function Rails() {
  const panels = useSyncExternalStore(pluginHost.subscribe, pluginHost.sidePanels.list);
  const layout = useShellStore((state) => state.layout);
  const filled = useFilledPanels(panels);
  const rails = useMemo(() => placeSidePanels(filled, layout), [filled, layout]);
  const hosts = useRef(new Map<string, HTMLElement>());
  const hostOf = (id: string) => {
    const host = hosts.current.get(id) ?? createHost(id);
    hosts.current.set(id, host);
    return host;
  };
  const drawn = [...rails.left, ...rails.right].toSorted((one, other) =>
    one.panel.id < other.panel.id ? -1 : 1,
  );

  useLayoutEffect(() => {
    const { style } = document.documentElement;
    for (const side of SIDES) {
      const rail = document.querySelector(`[data-rail="${side}"]`);
      for (const inSlot of rails[side]) markSlot(hostOf(inSlot.panel.id), inSlot);
      if (rail)
        arrangeHosts(
          rail,
          rails[side].map(({ panel }) => hostOf(panel.id)),
        );
      if (rails[side].some(isShown)) style.setProperty(`--rail-docked-${side}`, 'var(--rail-width)');
      else style.removeProperty(`--rail-docked-${side}`);
    }
    const ids = new Set(drawn.map(({ panel }) => panel.id));
    for (const [id, host] of hosts.current) {
      if (ids.has(id)) continue;
      host.remove();
      hosts.current.delete(id);
      panelRail.forget(id);
    }
    keepMessageClear();
  });
  useEffect(followMessageSize, []);

  return drawn.map((inSlot) => (
    <RailPanel
      key={inSlot.panel.id}
      {...inSlot}
      host={hostOf(inSlot.panel.id)}
      isShown={isShown(inSlot)}
      known={panels}
    />
  ));
}

/** A panel that decides for itself is drawn out of sight until it wants to be seen. */
function isShown({ panel }: PanelInSlot): boolean {
  return !panel.decides || panelRail.get(panel.id)?.shown === true;
}

/** The panels that have something to show. They are drawn again when one of them says something of its place, too. */
function useFilledPanels(panels: readonly SidePanel[]): readonly SidePanel[] {
  const [subscribe, snapshot] = useMemo(() => {
    const listen = (listener: () => void) => {
      const ends = [panelRail, ...panels.map(({ source }) => source)].map((each) => each.subscribe(listener));
      return () => {
        for (const end of ends) end();
      };
    };
    const state = () =>
      JSON.stringify(panels.map(({ id, source }) => [source.get() !== null, panelRail.get(id)]));
    return [listen, state];
  }, [panels]);
  const now = useSyncExternalStore(subscribe, snapshot);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the sources hold is read anew with each change.
  return useMemo(() => panels.filter(({ source }) => source.get() !== null), [panels, now]);
}
