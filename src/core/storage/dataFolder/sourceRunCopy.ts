import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import type { DataName } from '../../common/dataFolder.ts';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { parseJson } from '../columns.ts';
import { DATABASE_FILE, FORMAT_MARKER, savedVersion } from '../compatibility.ts';
import { DATABASE_VERSION } from '../migrations/index.ts';

/** In the data folder: the record as it was before a run from source first worked on the person's own data. */
export const SOURCE_RUN_COPY_DIR = 'before-source-run' satisfies DataName;

const DATABASES = [DATABASE_FILE, join('knowledge', 'knowledge.db')];
/** What SQLite keeps beside a database: work that isn't in the file itself yet. */
const LOGS = ['-wal', '-journal'];

/** Rises when a saved file other than the database changes its form. */
const FORMAT_REVISION = 1;
const markerSchema = z.object({ schemaVersion: z.literal(1), revision: z.int() });

type Copier = (source: string, destination: string) => Promise<void>;

/**
 * Keeps a copy of the record, unless there is one and this build leaves the saved form as it is. Answers where
 * it lies when it was made now. A copy that fails leaves nothing behind, and the next start copies again.
 */
export async function keepRecordBeforeSourceRun(dataFolder: string, copy: Copier): Promise<string | null> {
  if (!existsSync(join(dataFolder, DATABASE_FILE))) return null;
  const kept = join(dataFolder, SOURCE_RUN_COPY_DIR);
  if (existsSync(kept) && !formatChangeDue(dataFolder)) return null;
  const partial = `${kept}.partial`;
  rmSync(partial, { recursive: true, force: true });
  try {
    for (const name of recordFiles(dataFolder)) {
      const destination = join(partial, name);
      makeOwnerOnlyFolder(dirname(destination));
      await copy(join(dataFolder, name), destination);
    }
  } catch (error) {
    rmSync(partial, { recursive: true, force: true });
    throw error;
  }
  rmSync(kept, { recursive: true, force: true });
  renameSync(partial, kept);
  return kept;
}

/** Whether this build would change how the record is saved. One that can't be read is left as it is. */
export function formatChangeDue(dataFolder: string): boolean {
  const version = savedVersion(dataFolder);
  if (version === undefined) return false;
  return version < DATABASE_VERSION || (savedRevision(dataFolder) ?? FORMAT_REVISION) < FORMAT_REVISION;
}

export function recordPersistedFormat(dataFolder: string): void {
  const marker = { schemaVersion: 1, revision: FORMAT_REVISION } satisfies z.infer<typeof markerSchema>;
  writeOwnerOnlyFile(join(dataFolder, FORMAT_MARKER), `${JSON.stringify(marker)}\n`);
}

function savedRevision(dataFolder: string): number | undefined {
  const path = join(dataFolder, FORMAT_MARKER);
  return existsSync(path) ? parseJson(readFileSync(path, 'utf8'), markerSchema)?.revision : undefined;
}

function recordFiles(dataFolder: string): readonly string[] {
  const files = DATABASES.flatMap((name) => [name, ...LOGS.map((log) => `${name}${log}`)]);
  return [...files, FORMAT_MARKER].filter((name) => existsSync(join(dataFolder, name)));
}
