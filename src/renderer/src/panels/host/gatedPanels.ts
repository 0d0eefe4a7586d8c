import { APP_PANELS } from '../../../../shared/panels/appPanels.ts';
import type { PersonalManifest } from '../../../../shared/panels/manifest.ts';
import type { AppPanelId } from '../../../../shared/panels/panelId.ts';
import { ALWAYS, type PanelSource, type PanelSummary } from './panelSource.ts';
import { BUILTIN_PLUGIN_ID } from './pluginHost.ts';
import { type PluginManifest, parsePluginManifest, type SidePanel } from './pluginManifest.ts';

/** What has to hold before a panel is offered. */
export type AppPanelGate = 'knowledge' | 'automation' | 'batches';

/** A folder of `src/panels` that the window shows. */
export interface AppPanelFolder {
  readonly id: AppPanelId;
  /** Its `manifest.json`. */
  readonly manifest: Pick<PersonalManifest, 'reads' | 'sql' | 'moves' | 'cards' | 'header' | 'commands'>;
  /** What its header buttons and commands are called in the reader's language, by their names. */
  readonly words?: Readonly<Record<string, () => string>>;
  /** The header buttons and commands that the window carries out itself, so that the panel may stay folded. */
  readonly acts?: SidePanel['acts'];
  /** For a panel that has nothing to show at times. */
  readonly source?: PanelSource;
  readonly summary?: PanelSource<PanelSummary>;
  readonly gate?: AppPanelGate;
}

/** The panels of these folders as the rails draw them. */
export function sidePanelsOf(folders: readonly AppPanelFolder[]): readonly SidePanel[] {
  return folders.flatMap(({ id, manifest, words = {}, acts, source = ALWAYS, summary }) => {
    const panel = APP_PANELS.find((each) => each.id === id);
    if (!panel) return [];
    const { reads = [], sql = [], moves = false, cards = [], header = [], commands = [] } = manifest;
    const worded = <Named extends { readonly name: string; readonly title: string }>(named: Named) => ({
      ...named,
      title: words[named.name]?.() ?? named.title,
    });
    return {
      ...{ id, title: panel.title(), placement: panel.placement, order: panel.order, size: panel.size },
      ...{ source, ...(summary && { summary }), decides: false, attribution: null, status: {} },
      ...{ moves, hasServer: false, changes: [...(panel.changes ?? [])], fault: null },
      frame: { source: 'app', version: '', reads: [...reads], sql: [...sql] },
      ...{ cardViews: [...cards], header: header.map(worded), commands: commands.map(worded) },
      ...(acts && { acts }),
    };
  });
}

export function gatedPluginId(gate: AppPanelGate | undefined): string {
  return gate === undefined ? `${BUILTIN_PLUGIN_ID}-panels` : `${BUILTIN_PLUGIN_ID}-${gate}`;
}

/** The panels that wait for one gate, or for none, as one plugin; null where there are none. */
export function gatedManifest(
  gate: AppPanelGate | undefined,
  all: readonly AppPanelFolder[],
): PluginManifest | null {
  const folders = all.filter((folder) => folder.gate === gate);
  if (folders.length === 0) return null;
  return parsePluginManifest({
    id: gatedPluginId(gate),
    name: 'Ambrovex',
    version: '1.0.0',
    contributes: { sidePanels: [...sidePanelsOf(folders)] },
    capabilities: { reads: [...new Set(folders.flatMap(({ manifest }) => manifest.reads ?? []))] },
  });
}
