import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { modelsCatalogViewSchema, quotaSnapshotViewSchema } from '../../shared/records/quota.ts';
import type { QuotaReading } from './quotaFetcher.ts';

/** A reading that lies in a folder, as "snapshot.json" and "models.json", for a development run that asks no vendor. */
export function savedReading(folder: string): () => Promise<QuotaReading> {
  const read = async (name: string): Promise<unknown> =>
    JSON.parse(await readFile(join(folder, name), 'utf8'));
  return async () => ({
    snapshot: quotaSnapshotViewSchema.parse(await read('snapshot.json')),
    catalog: modelsCatalogViewSchema.parse(await read('models.json')),
  });
}
