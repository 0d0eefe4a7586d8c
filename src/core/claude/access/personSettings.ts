import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The person's own settings of the client, or nothing when there are none; throws when they can't be read. */
export function readPersonSettings(configDir: string): unknown {
  try {
    return JSON.parse(readFileSync(join(configDir, 'settings.json'), 'utf8'));
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
    throw error;
  }
}
