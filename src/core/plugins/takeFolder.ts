import { lstat, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  type FetchedFile,
  PLUGIN_BYTES_CAP,
  PLUGIN_FILE_CAP,
  PluginSourceError,
  tooBig,
} from './pluginSource.ts';

/** What people keep beside their work and nobody needs for a panel. */
export const SKIPPED_DIRS: ReadonlySet<string> = new Set(['.git', '.hg', '.svn', 'node_modules']);

/** Copies the plain files of a folder into a new one, and answers them. Sizes are compared before anything is read. */
export async function takeFolder(from: string, to: string): Promise<readonly FetchedFile[]> {
  const files: FetchedFile[] = [];
  let bytes = 0;
  const take = async (folder: string): Promise<void> => {
    const entries = await readdir(join(from, folder), { withFileTypes: true });
    for (const entry of entries.sort((one, other) => one.name.localeCompare(other.name))) {
      const path = folder === '' ? entry.name : `${folder}/${entry.name}`;
      if (entry.isDirectory()) {
        if (!SKIPPED_DIRS.has(entry.name)) await take(path);
        continue;
      }
      if (entry.isSymbolicLink()) {
        throw new PluginSourceError(`It holds a link (${path}); a panel is plain files.`);
      }
      if (!entry.isFile()) throw new PluginSourceError(`It holds something that is not a file (${path}).`);
      const { size } = await lstat(join(from, path));
      if (files.length === PLUGIN_FILE_CAP || bytes + size > PLUGIN_BYTES_CAP) throw tooBig();
      const file = { path, bytes: await readFile(join(from, path)) };
      await mkdir(dirname(join(to, path)), { recursive: true });
      await writeFile(join(to, path), file.bytes);
      files.push(file);
      bytes += file.bytes.length;
    }
  };
  await take('');
  return files;
}
