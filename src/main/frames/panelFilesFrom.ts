import type { PanelFiles, PanelFilesRequest } from '../../shared/channels/panels.ts';
import type { PanelSources } from './frameMounts.ts';

/** The files of a panel that isn't the app's own; those lie in the frame library. */
export function panelFilesFrom(
  filesOf: (request: PanelFilesRequest) => Promise<PanelFiles | null>,
): PanelSources['files'] {
  return async ({ source, id, version, draft }) => {
    if (source === 'app') return undefined;
    const files = await filesOf({ source, id, version, ...(draft && { draft }) });
    if (files === null) throw new Error(`there is no version ${version} of panel ${id} any more`);
    return files;
  };
}
