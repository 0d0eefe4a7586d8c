import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { z } from 'zod';
import { settingFrom } from '../../shared/common/environment.ts';
import type { HostApp } from '../host.ts';

const entrySchema = z.object({
  /** Never given to another entry, so that none is told twice. */
  id: z.string(),
  /** The part of the app that it is about. */
  area: z.string(),
  words: z.string(),
});
export type ReleaseEntry = z.infer<typeof entrySchema>;

const catalogSchema = z.object({
  releases: z.array(z.object({ version: z.string(), entries: z.array(entrySchema) })),
});
export type ReleaseCatalog = z.infer<typeof catalogSchema>;

const FILE = 'release-notes.json';
const RESOURCES = fileURLToPath(new URL('../../../resources', import.meta.url));

/** What changed in each release, as it ships with the app. */
export function readReleaseCatalog(
  { packaged }: Pick<HostApp, 'packaged'>,
  env: Readonly<Record<string, string | undefined>>,
): ReleaseCatalog | 'unavailable' {
  const folder = (packaged ? undefined : settingFrom(env, 'RELEASE_NOTES_DIR')) ?? RESOURCES;
  try {
    return catalogSchema.parse(JSON.parse(readFileSync(join(folder, FILE), 'utf8')));
  } catch (error) {
    console.error('[release-notes] what changed can not be read:', error);
    return 'unavailable';
  }
}
