// Read by every start: nothing is loaded for it.

import { resolve } from 'node:path';

const RESET_MARK_SUFFIX = '.reset.json';

/** Beside the data folder, which a reset puts aside. */
export function resetMarkPath(dataFolder: string): string {
  return `${resolve(dataFolder)}${RESET_MARK_SUFFIX}`;
}
