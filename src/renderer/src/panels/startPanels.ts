/*
 * Fills the plugin host with the app's own panels, the gated ones, a Settings section and the
 * personal plugins, then connects what has to follow the host's list of panels. Built-in and app
 * panels are registered before the first look at that list. Titles are fixed at registration, so a
 * change of language registers the same manifests again. The listeners set up here are never
 * removed, so `startPanels` is meant to run once for each window.
 */
import observe from '../../../panels/observe/manifest.json' with { type: 'json' };
import { fieldNames } from '../../../shared/common/fieldNames.ts';
import { onLanguageChange } from '../../../shared/i18n/language.ts';
import { observePanelTitle } from '../../../shared/i18n/messages.ts';
import { KNOWLEDGE_PANEL } from '../../../shared/panels/panelId.ts';
import { REGION_REACHED } from '../focus/windowRegions.ts';
import { offerKnowledge } from '../knowledge/openKnowledge.ts';
import { onResync } from '../state/home/resyncReads.ts';
import { shellStore } from '../state/shell.ts';
import { followPanelCommands } from './commands/followPanelCommands.ts';
import { forgetPanelAsks, pushPanelFocus } from './frame/panelAsks.ts';
import { APP_PANEL_FOLDERS } from './host/appPanelFolders.ts';
import { gatedManifest } from './host/gatedPanels.ts';
import { PANEL_GATES } from './host/panelGates.ts';
import { pluginHost, registerBuiltinPlugin } from './host/pluginHost.ts';
import { parsePluginManifest } from './host/pluginManifest.ts';
import { Panels } from './Panels.tsx';
import { hearPersonalPanels } from './personal/personalSnapshot.ts';
import { startPersonalPlugins } from './personal/startPersonalPlugins.ts';
import { tellPanelMounts } from './personal/tellPanelMounts.ts';

/** Registers what the app itself brings, and answers what draws the rails. */
export function startPanels(): typeof Panels {
  registerBuiltinPlugin(pluginHost);
  registerAppPanels();
  onLanguageChange(registerAppPanels);
  registerObserve();
  onLanguageChange(registerObserve);
  followGates();
  // Looks at the whole list each time, so it holds whichever plugin brings or removes the
  // knowledge panel. The call below covers what was registered before the subscription.
  const offer = () => offerKnowledge(pluginHost.sidePanels.list().some(({ id }) => id === KNOWLEDGE_PANEL));
  pluginHost.subscribe(offer);
  offer();
  const warn = (message: string) => console.warn(`[panels] ${message}`);
  const { refresh } = startPersonalPlugins(pluginHost, ambrovex.plugins, warn, hearPersonalPanels);
  tellPanelMounts();
  followPanelCommands();
  // After a resync the personal plugins are read again through the same `refresh`.
  onResync(refresh);
  letGoOfGonePanels();
  addEventListener(REGION_REACHED, ({ target }) => {
    // The event can come from a region that is no panel, or from a target without a dataset. Both
    // give undefined and are passed over.
    const panel = target instanceof HTMLElement ? target.dataset.sidePanel : undefined;
    if (panel !== undefined) pushPanelFocus(panel);
  });
  return Panels;
}

/** Their titles are worded as they are registered. */
function registerAppPanels(): void {
  // Without a gate this asks for the panels that wait for nothing. When there are none, nothing is
  // registered.
  const own = gatedManifest(undefined, APP_PANEL_FOLDERS);
  if (own) pluginHost.registerPlugin(own);
}

/** The conversations of the crew, as a section of Settings in builds that are tried out. */
function registerObserve(): void {
  const { reads } = observe;
  const frame = { source: 'app', version: '', reads: [] };
  const section = {
    ...{ id: 'observe', label: observePanelTitle(), frame },
    // Asked when it is called, not at registration, so the answer isn't frozen into the manifest.
    enabled: () => ambrovex.observe.enabled(),
  };
  const plugin = { id: 'observe', name: 'Observe', version: '1.0.0', capabilities: { reads } };
  pluginHost.registerPlugin(parsePluginManifest({ ...plugin, contributes: { settingsSections: [section] } }));
}

/** A panel that waits for something comes once that is there, and goes with it. */
function followGates(): void {
  // Each gate has its own `close`, so one that shuts takes away only its own panels.
  for (const gate of fieldNames(PANEL_GATES)) {
    const { subscribe, get } = PANEL_GATES[gate];
    let close: (() => void) | undefined;
    // Runs on a change of the gate, on a change of language, and once at the start. A null from
    // `get` means that the panels have to go; before any were registered there is nothing to
    // close.
    const follow = () => {
      const manifest = get() === null ? null : gatedManifest(gate, APP_PANEL_FOLDERS);
      if (manifest) close = pluginHost.registerPlugin(manifest);
      else close?.();
    };
    subscribe(follow);
    onLanguageChange(follow);
    follow();
  }
}

/** What a panel put up and was asked goes with it. */
function letGoOfGonePanels(): void {
  let before = pluginHost.sidePanels.list();
  pluginHost.subscribe(() => {
    const now = pluginHost.sidePanels.list();
    // Compares by id: with `a` and `b` before and only `b` now, `a` is gone. A panel registered
    // again under its id keeps its cards.
    const gone = before.filter(({ id }) => !now.some((panel) => panel.id === id));
    // Set before the cleanup, so a change of the host during it is compared with the new list and
    // no panel is let go twice.
    before = now;
    for (const { id } of gone) {
      shellStore.getState().closePanelCards(id);
      forgetPanelAsks(id);
    }
  });
}
