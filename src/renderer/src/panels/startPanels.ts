import { APP_PANEL_FOLDERS } from './host/appPanelFolders.ts';
import { gatedManifest } from './host/gatedPanels.ts';
import { pluginHost, registerBuiltinPlugin } from './host/pluginHost.ts';
import { Rails } from './rails/Rails.tsx';

/** Registers what the app itself brings, and answers what draws the rails. */
export function startPanels(): typeof Rails {
  registerBuiltinPlugin(pluginHost);
  const own = gatedManifest(undefined, APP_PANEL_FOLDERS);
  if (own) pluginHost.registerPlugin(own);
  return Rails;
}
