/*
 * Joins the connection file to its surroundings: the chosen path is kept in the settings, and the
 * connections read from the file go to the custom connections.
 */
import { z } from 'zod';
import type { Setting } from '../../storage/settings/setting.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { ConnectionFile } from './connectionFile.ts';
import type { CustomConnections } from './customConnections.ts';

/**
 * Null means that no file is chosen, and is also what a fresh installation starts with.
 */
const CHOSEN_FILE: Setting<string | null> = {
  key: 'customConnectionFile',
  schema: z.string().nullable(),
  fallback: null,
};

export interface ConnectionFileGround {
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly customConnections: Pick<CustomConnections, 'applyFile'>;
}

/** The file of the person's that connections are read from. */
export function createConnectionFile({ settings, customConnections }: ConnectionFileGround) {
  return {
    connectionFile: new ConnectionFile({
      // Looked up in the settings each time, so no second copy of the path can fall out of step.
      chosen: () => settings.get(CHOSEN_FILE),
      choose: (path) => settings.set(CHOSEN_FILE, path),
      apply: (connections) => customConnections.applyFile(connections),
    }),
  };
}
