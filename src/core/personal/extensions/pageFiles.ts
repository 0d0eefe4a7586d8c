import { glob, readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import type { PanelFiles } from '../../../shared/channels/panels.ts';

/** The modules of a compiled page, which a frame is served with. */
export async function pageFiles(dir: string): Promise<PanelFiles['files']> {
  const files: PanelFiles['files'] = [];
  for await (const path of glob('**/*.mjs', { cwd: dir })) {
    files.push({ path: path.replaceAll(sep, '/'), data: await readFile(join(dir, path), 'base64') });
  }
  return files;
}
