// The window with panels on its rails that people don't see yet, for those who build them:
//
//   ?panels=activity,now   folders of `src/panels`

import activity from '../../../panels/activity/manifest.json' with { type: 'json' };
import now from '../../../panels/now/manifest.json' with { type: 'json' };
import { type AppPanelFolder, gatedManifest } from '../panels/host/appPanelFolders.ts';
import { pluginHost } from '../panels/host/pluginHost.ts';
import '../main.tsx';

const FOLDERS: readonly AppPanelFolder[] = [
  { id: 'activity', manifest: activity },
  { id: 'now', manifest: now },
];

const asked = new URLSearchParams(location.search).get('panels')?.split(',') ?? [];
const manifest = gatedManifest(
  undefined,
  FOLDERS.filter(({ id }) => asked.includes(id)),
);
if (manifest) pluginHost.registerPlugin({ ...manifest, id: 'panel-gallery' });
