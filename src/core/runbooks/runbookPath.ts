import { lstatSync, readFileSync, realpathSync } from 'node:fs';
import { extname, isAbsolute, join, relative, sep } from 'node:path';

export const OUTSIDE_FOLDER = 'Runbook files must stay inside their folder.';

/** Only guidance is served from a runbook, and never source code. */
const GUIDANCE: ReadonlySet<string> = new Set(
  ['md', 'txt', 'json', 'html', 'css', 'svg', 'png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp'].map(
    (extension) => `.${extension}`,
  ),
);

export function isGuidance(file: string): boolean {
  return GUIDANCE.has(extname(file).toLowerCase());
}

/** The real place of a file or folder that a manifest names: a child of its runbook, with every link followed. */
export function runbookPath(folder: string, named: string): string {
  if (isAbsolute(named)) throw new Error(OUTSIDE_FOLDER);
  const place = join(folder, named);
  if (!isInside(folder, place) || !isInside(realpathSync(folder), realpathSync(place))) {
    throw new Error(OUTSIDE_FOLDER);
  }
  return place;
}

function isInside(folder: string, place: string): boolean {
  const way = relative(folder, place);
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The text of a guidance file, without the blank space around it. */
export function readGuidance(folder: string, named: string): string {
  const place = runbookPath(folder, named);
  if (!isGuidance(place) || !lstatSync(place).isFile()) {
    throw new Error(`${named} is no file of guidance, such as a text or a picture.`);
  }
  return readFileSync(place, 'utf8').trim();
}
