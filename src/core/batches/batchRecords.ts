import { sameValue } from '../../shared/common/sameValue.ts';
import { type BatchRecord, batchRecordSchema, EMPTY_BATCH_RECORD } from '../../shared/records/batch.ts';
import { parseJson } from '../storage/columns.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { BatchRecords } from './batchesOptions.ts';

/** What is saved of a project's batches can't be read. It is never taken for nothing. */
export class UnreadableBatches extends Error {
  override readonly name = 'UnreadableBatches';
}

/** The batches of each project as they are saved with it; `changed` hears of each write, with what stood there before. */
export function savedBatches(
  repos: Pick<RepoStore, 'batches' | 'saveBatches' | 'withBatches'>,
  changed: (projectId: string, before: BatchRecord, after: BatchRecord) => void,
): BatchRecords {
  const read = (projectId: string): BatchRecord => {
    const text = repos.batches(projectId);
    if (text === undefined) return EMPTY_BATCH_RECORD;
    const record = parseJson(text, batchRecordSchema);
    if (!record) throw new UnreadableBatches(`What is saved of the batches of ${projectId} can't be read.`);
    return record;
  };
  return {
    read,
    save: (projectId, record) => {
      const before = read(projectId);
      repos.saveBatches(projectId, sameValue(record, EMPTY_BATCH_RECORD) ? null : JSON.stringify(record));
      changed(projectId, before, record);
      return record;
    },
    busy: () => repos.withBatches(),
  };
}
