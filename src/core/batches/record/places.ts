import type {
  BatchHold,
  BatchReceipt,
  BatchRecord,
  BatchSendBack,
  LeftOut,
} from '../../../shared/records/batch.ts';
import { standingRebuild } from './rebuilds.ts';

/** Where one version of a task's change stands in its project's batches. */
export type BatchPlace =
  | { readonly state: 'waiting'; readonly place: 'line' }
  | {
      readonly state: 'in-batch';
      /** The batch's pull request, once it is open. */
      readonly number?: number;
      readonly url?: string;
      readonly hold?: BatchHold;
      /** No other change is in the batch. */
      readonly alone: boolean;
    }
  /** It is a fix, and the held batch's checks failed with it. */
  | { readonly state: 'failed'; readonly checks: readonly string[]; readonly url?: string }
  | ({
      readonly state: 'left-out';
      readonly rebuild?: { readonly head: string; readonly branch: string };
    } & Pick<LeftOut, 'kind' | 'reason' | 'ahead'>)
  | { readonly state: 'sent-back'; readonly sendBack: BatchSendBack }
  | { readonly state: 'merged'; readonly receipt: BatchReceipt };

export function standing(record: BatchRecord, taskId: string, head: string): BatchPlace | undefined {
  const { line, open, leftOut, receipts, sentBack = [] } = record;
  const isThis = (other: { readonly taskId: string; readonly head: string }) =>
    other.taskId === taskId && other.head === head;
  const receipt = receipts.find(isThis);
  if (receipt) return { state: 'merged', receipt };
  const { number, url, hold, trial, members = [] } = open ?? {};
  const page = url === undefined ? {} : { url };
  if (trial?.failed && trial.task === taskId && trial.version === head) {
    return { state: 'failed', checks: trial.failed, ...page };
  }
  if (members.some(isThis)) {
    return {
      state: 'in-batch',
      ...(number !== undefined && { number }),
      ...page,
      ...(hold && { hold }),
      alone: members.length === 1,
    };
  }
  if (line.some(isThis)) return { state: 'waiting', place: 'line' };
  const out = leftOut.find(({ change }) => isThis(change));
  if (out) {
    const { kind, reason, ahead } = out;
    const rebuild = standingRebuild(record, { taskId, head });
    return {
      state: 'left-out',
      kind,
      reason,
      ...(ahead !== undefined && { ahead }),
      ...(rebuild && { rebuild }),
    };
  }
  const sendBack = sentBack.findLast(isThis);
  return sendBack && { state: 'sent-back', sendBack };
}

/** A change that waits for a batch; it also reads behind "Approved and in line: ". */
export const BATCH_WAITING_WORDS = 'Waiting for its batch';
export const BATCH_STATUS_WORDS = { batch: 'In a batch', failed: 'The checks of its batch failed' } as const;

export interface BatchStatus {
  readonly kind: 'waiting' | 'in-batch' | 'failed';
  readonly words: string;
  /** The batch's pull request. */
  readonly link?: string;
}

/** A place as the task's record keeps it and people read it; nothing for one that no batch holds. */
export function batchStatus(place: BatchPlace | undefined): BatchStatus | undefined {
  if (place?.state === 'waiting') return { kind: 'waiting', words: BATCH_WAITING_WORDS };
  if (place?.state !== 'in-batch' && place?.state !== 'failed') return undefined;
  const link = place.url === undefined ? {} : { link: place.url };
  const failed = place.state === 'failed' || (place.alone && place.hold?.reason === 'checks');
  return failed
    ? { kind: 'failed', words: BATCH_STATUS_WORDS.failed, ...link }
    : { kind: 'in-batch', words: BATCH_STATUS_WORDS.batch, ...link };
}
