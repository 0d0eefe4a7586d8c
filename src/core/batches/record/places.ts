/*
 * Finds where one version of a task stands in the batch record, then turns that place into the
 * status words that people read. Task and head must both match, so a newer head of the same task
 * stands nowhere until it is recorded itself. Where a version matches more than one list, the
 * order of the checks decides.
 */
import type { BatchPlace, BatchRecord, BatchStatus } from '../../../shared/records/batch.ts';
import { BATCH_STATUS_WORDS, BATCH_WAITING_WORDS } from '../../../shared/words/batches.ts';
import { standingRebuild } from './rebuilds.ts';

export function standing(record: BatchRecord, taskId: string, head: string): BatchPlace | undefined {
  const { line, open, leftOut, receipts, sentBack = [] } = record;
  const isThis = (other: { readonly taskId: string; readonly head: string }) =>
    other.taskId === taskId && other.head === head;
  const receipt = receipts.find(isThis);
  if (receipt) return { state: 'merged', receipt };
  const { number, url, hold, trial, members = [] } = open ?? {};
  const page = url === undefined ? {} : { url };
  // Asked before membership and the line, since a change whose trial failed can still be in line
  // and would otherwise read as waiting.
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
  // The last matching entry counts when a version was sent back more than once.
  const sendBack = sentBack.findLast(isThis);
  return sendBack && { state: 'sent-back', sendBack };
}

/** A place as the task's record keeps it and people read it; nothing for one that no batch holds. */
export function batchStatus(place: BatchPlace | undefined): BatchStatus | undefined {
  if (place?.state === 'waiting') return { kind: 'waiting', words: BATCH_WAITING_WORDS };
  if (place?.state !== 'in-batch' && place?.state !== 'failed') return undefined;
  const link = place.url === undefined ? {} : { link: place.url };
  // With a single member, a hold for checks can only be that member's failure. With two members
  // the same hold reads as in-batch with held set.
  if (place.state === 'failed' || (place.alone && place.hold?.reason === 'checks')) {
    return { kind: 'failed', words: BATCH_STATUS_WORDS.failed, ...link };
  }
  return { kind: 'in-batch', words: BATCH_STATUS_WORDS.batch, ...link, ...(place.hold && { held: true }) };
}
