// The window with panels on its rails that people don't see yet, for those who build them:
//
//   ?panels=knowledge   folders of `src/panels`
//   &own=clock,mail     panels of the captain's own, by their names, with nothing in them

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

const own = new URLSearchParams(location.search).get('own')?.split(',') ?? [];
pluginHost.registerPlugin(
  parsePluginManifest({
    ...{ id: 'own-panels', name: 'Own panels', version: '1.0.0', capabilities: {} },
    contributes: {
      sidePanels: own.map((id, order) => ({
        ...{ id, title: id, order: 100 + order, placement: { x: 'right', y: 'top' }, source: ALWAYS },
        frame: { source: 'yours', version: '', reads: [] },
      })),
    },
  }),
);
