import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/**
 * Where a path really leads, with every link on the way followed; nothing when that is not inside the folder. Rejects
 * where there is no such file.
 */
export async function pathWithin(folder: string, path: string): Promise<string | undefined> {
  const [home, target] = await Promise.all([realpath(folder), realpath(resolve(folder, path))]);
  const way = relative(home, target);
  const leadsOut = way === '' || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way);
  return leadsOut ? undefined : target;
}
