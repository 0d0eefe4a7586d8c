import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';

/** A file that somebody wrote for a panel, by its path in the panel's folder. */
export interface PanelSource {
  readonly path: string;
  readonly text: string;
}

export const PANEL_MANIFEST = 'manifest.json';
const IS_SOURCE = /\.(?:tsx?|css)$/;

const stampedSchema = z.looseObject({ origin: z.looseObject({ taskId: z.string().min(1) }) });
const manifestSchema = z.record(z.string(), z.unknown());

/** What somebody wrote for a panel: its modules, its style sheets and its manifest. Folders with a dot are nobody's. */
export async function extensionSources(dir: string, id: string): Promise<readonly PanelSource[]> {
  const paths = await sourcePaths(join(dir, id), '');
  const texts = paths
    .sort()
    .map(async (path) => ({ path, text: await readFile(join(dir, id, path), 'utf8') }));
  return Promise.all(texts);
}

/** Notes in the panel's manifest which task builds it. What else stands there stays, and so does one that can't be read. */
export async function stampOrigin(dir: string, id: string, taskId: string): Promise<void> {
  const path = join(dir, id, PANEL_MANIFEST);
  const manifest = parsedManifest(await unlessMissing(readFile(path, 'utf8')));
  if (manifest === undefined) return;
  writeOwnerOnlyFile(path, `${JSON.stringify({ ...manifest, origin: { taskId } }, null, 2)}\n`);
}

/** The task that the panel's manifest names; null where it names none, or can't be read. */
export async function readStamp(dir: string, id: string): Promise<string | null> {
  try {
    const text = await readFile(join(dir, id, PANEL_MANIFEST), 'utf8');
    return stampedSchema.parse(JSON.parse(text)).origin.taskId;
  } catch {
    return null;
  }
}

function parsedManifest(text = '{}'): Readonly<Record<string, unknown>> | undefined {
  try {
    return manifestSchema.parse(JSON.parse(text));
  } catch {
    return undefined;
  }
}

async function sourcePaths(root: string, folder: string): Promise<string[]> {
  const entries = await unlessMissing(readdir(join(root, folder), { withFileTypes: true }));
  const found = (entries ?? []).map(async (entry) => {
    const path = folder === '' ? entry.name : `${folder}/${entry.name}`;
    if (entry.isDirectory()) return entry.name.startsWith('.') ? [] : sourcePaths(root, path);
    return entry.isFile() && (IS_SOURCE.test(entry.name) || path === PANEL_MANIFEST) ? [path] : [];
  });
  return (await Promise.all(found)).flat();
}
