import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';

/**
 * For the environment of a child or thread that runs this program's own code: where that lies compiled. Without it each
 * start compiles anew, which takes longer than all else that a small child does.
 */
export function keptCode(): Readonly<Record<string, string>> {
  const folder = getCompileCacheDir();
  // Node.js answers its own part of the folder that it was given.
  return folder === undefined ? {} : { NODE_COMPILE_CACHE: dirname(folder) };
}
