import { gatedManifest } from './host/appPanelFolders.ts';
import { pluginHost, registerBuiltinPlugin } from './host/pluginHost.ts';
import { Rails } from './rails/Rails.tsx';

/** Registers what the app itself brings, and answers what draws the rails. */
export function startPanels(): typeof Rails {
  registerBuiltinPlugin(pluginHost);
  const own = gatedManifest(undefined);
  if (own) pluginHost.registerPlugin(own);
  return Rails;
}
