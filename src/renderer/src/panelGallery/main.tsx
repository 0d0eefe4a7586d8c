// The window with panels on its rails that people don't see yet, for those who build them:
//
//   ?panels=knowledge   folders of `src/panels`
//   &own=clock,mail     panels of the captain's own, by their names, with nothing in them
//   &deciding=clock     those of them that have yet to say whether they show
//   &section=activity   a panel of the app's as a section of Settings

import { type AppPanelFolder, gatedManifest } from '../panels/host/gatedPanels.ts';
import { ALWAYS } from '../panels/host/panelSource.ts';
import { pluginHost } from '../panels/host/pluginHost.ts';
import { parsePluginManifest } from '../panels/host/pluginManifest.ts';
import '../main.tsx';

const FOLDERS: readonly AppPanelFolder[] = [];

const asked = new URLSearchParams(location.search).get('panels')?.split(',') ?? [];
const manifest = gatedManifest(
  undefined,
  FOLDERS.filter(({ id }) => asked.includes(id)),
);
if (manifest) pluginHost.registerPlugin({ ...manifest, id: 'panel-gallery' });

const sections = new URLSearchParams(location.search).get('section')?.split(',') ?? [];
const SECTION_READS = ['feed.recent', 'tasks.board'];
const own = new URLSearchParams(location.search).get('own')?.split(',') ?? [];
const deciding = new URLSearchParams(location.search).get('deciding')?.split(',') ?? [];
pluginHost.registerPlugin(
  parsePluginManifest({
    ...{ id: 'own-panels', name: 'Own panels', version: '1.0.0', capabilities: { reads: SECTION_READS } },
    contributes: {
      settingsSections: sections.map((id) => ({
        ...{ id, label: `Plugin: ${id}`, enabled: async () => true },
        frame: { source: 'app', version: '', reads: [] },
      })),
      sidePanels: own.map((id, order) => ({
        ...{ id, title: id, order: 100 + order, placement: { x: 'right', y: 'top' }, source: ALWAYS },
        decides: deciding.includes(id),
        commands: [{ name: 'go', title: 'Go' }],
        frame: { source: 'yours', version: '', reads: [] },
      })),
    },
  }),
);
