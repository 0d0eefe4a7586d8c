import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/**
 * Where a path really leads, with every link on the way followed; nothing when that is not inside the folder. Rejects
 * where there is no such file.
 */
export async function pathWithin(folder: string, path: string): Promise<string | undefined> {
  const [home, target] = await Promise.all([realpath(folder), realpath(resolve(folder, path))]);
  return wayInto(home, target) === undefined ? undefined : target;
}

/** The way from a folder to a place inside it; nothing for the folder itself and all places outside. */
export function wayInto(folder: string, place: string): string | undefined {
  const way = relative(folder, place);
  const leadsOut = way === '' || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way);
  return leadsOut ? undefined : way;
}
