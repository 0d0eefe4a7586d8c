import { mkdir, open, readFile, rm } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { downloadBadName } from '../../shared/i18n/messages.ts';

export interface SavedAt {
  readonly path: string;
  readonly savedAs: string;
}

const NAMES_TRIED = 1_000;
/** Disks take 255 bytes; the rest is for a number. */
const NAME_MAX_BYTES = 240;
/** What stands behind the last point and is longer says nothing of the file's kind. */
const ENDING_MAX_BYTES = 32;

/**
 * Saves into a folder under the given name, or the next free one, and never over anything. What could not be saved
 * whole is taken away again.
 */
export async function saveInto(
  folder: string,
  name: string,
  pieces: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
): Promise<SavedAt> {
  await mkdir(folder, { recursive: true });
  const { path, made: file } = await makeFree(folder, name, (free) => open(free, 'wx'));
  try {
    for await (const piece of pieces) await file.writeFile(piece);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    await file.close();
  }
  return { path, savedAs: basename(path) };
}

/** Makes a folder of that name, or of the next free one. */
export async function makeFreeFolder(parent: string, name: string): Promise<SavedAt> {
  await mkdir(parent, { recursive: true });
  const { path } = await makeFree(parent, name, (free) => mkdir(free));
  return { path, savedAs: basename(path) };
}

/** The folder of the person's downloads, which a Linux desktop names in the person's language. */
export async function downloadsFolder(
  home: string,
  env: Readonly<Record<string, string | undefined>>,
): Promise<string> {
  const choices = join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
  const text = process.platform === 'linux' ? await readFile(choices, 'utf8').catch(() => '') : '';
  const [, chosen = ''] = /^XDG_DOWNLOAD_DIR="(.*)"$/m.exec(text) ?? [];
  const folder = chosen.replace(/\\(.)/g, '$1').replace(/^\$HOME(?=\/|$)/, home);
  return folder.startsWith('/') ? folder : join(home, 'Downloads');
}

async function makeFree<Made>(
  folder: string,
  name: string,
  make: (path: string) => Promise<Made>,
): Promise<{ readonly path: string; readonly made: Made }> {
  const clean = cleanFileName(name);
  const ending = extname(clean);
  const stem = clean.slice(0, clean.length - ending.length);
  for (let copy = 1; copy <= NAMES_TRIED; copy += 1) {
    const path = join(folder, copy === 1 ? clean : `${stem} (${copy})${ending}`);
    if (dirname(path) !== join(folder, '.')) throw new Error(downloadBadName());
    try {
      return { path, made: await make(path) };
    } catch (error) {
      if (!(error instanceof Error && 'code' in error && error.code === 'EEXIST')) throw error;
    }
  }
  throw new Error(downloadBadName());
}

/** A name that came from a card as one name inside a folder. */
function cleanFileName(name: string): string {
  const clean = name.replace(/[\\/:]/g, '-').replaceAll('\0', '');
  if (['', '.', '..'].includes(clean.trim())) throw new Error(downloadBadName());
  const end = extname(clean);
  const ending = Buffer.byteLength(end) > ENDING_MAX_BYTES ? '' : end;
  const stem = Buffer.from(clean.slice(0, clean.length - ending.length));
  const cut = stem.subarray(0, NAME_MAX_BYTES - Buffer.byteLength(ending)).toString();
  // What is left of a character that was cut in two.
  return cut.replace(/\uFFFD$/, '') + ending;
}
