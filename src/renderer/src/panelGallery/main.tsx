// The window with panels on its rails that people don't see yet, for those who build them:
//
//   ?panels=now   folders of `src/panels`

import now from '../../../panels/now/manifest.json' with { type: 'json' };
import { type AppPanelFolder, gatedManifest } from '../panels/host/gatedPanels.ts';
import { pluginHost } from '../panels/host/pluginHost.ts';
import '../main.tsx';

const FOLDERS: readonly AppPanelFolder[] = [{ id: 'now', manifest: now }];

const asked = new URLSearchParams(location.search).get('panels')?.split(',') ?? [];
const manifest = gatedManifest(
  undefined,
  FOLDERS.filter(({ id }) => asked.includes(id)),
);
if (manifest) pluginHost.registerPlugin({ ...manifest, id: 'panel-gallery' });
