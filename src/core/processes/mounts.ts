import { readFile, realpath } from 'node:fs/promises';
import { sep } from 'node:path';
import { unlessMissing } from '../common/unlessMissing.ts';
import { bareEnv } from './bareEnv.ts';
import { outputOf } from './runProgram.ts';

/**
 * Refuses a folder in which something else is mounted, such as the files of a server: whoever deletes the folder would
 * delete those as well.
 */
export async function refuseMounts(folder: string): Promise<void> {
  const own = await unlessMissing(realpath(folder));
  if (own === undefined) return;
  const mounted = (await mountPlaces()).find((place) => place === own || place.startsWith(own + sep));
  if (mounted !== undefined) throw new Error(`Other files are mounted at ${mounted}. Unmount them first.`);
}

/** Windows has none that a deletion would follow. */
async function mountPlaces(): Promise<readonly string[]> {
  if (process.platform === 'linux') {
    const table = await readFile('/proc/self/mountinfo', 'utf8');
    return table.split('\n').flatMap((line) => unescaped(line.split(' ')[4] ?? ''));
  }
  if (process.platform !== 'darwin') return [];
  const table = await outputOf({ program: '/sbin/mount', args: [], env: bareEnv() });
  return [...table.matchAll(/^.* on (\/.*) \([^()]*\)$/gm)].map(([, place = '']) => place);
}

/** Linux writes blanks and the like as the number of their byte, in octal. */
function unescaped(place: string): string {
  return place.replace(/\\(\d{3})/g, (_, digits: string) => String.fromCharCode(Number.parseInt(digits, 8)));
}
