import type {
  BatchChange,
  BatchMember,
  BatchRecord,
  LeftOut,
  OpenBatch,
} from '../../../shared/records/batch.ts';
import { fixIn, isDeclaredFix } from './fixes.ts';

/** What changes of an open batch; a field that is given as undefined goes. */
export type OpenPatch = { readonly [Field in keyof OpenBatch]?: OpenBatch[Field] | undefined };

export function withOpen(record: BatchRecord, patch: OpenPatch): BatchRecord {
  if (!record.open) return record;
  const open = Object.fromEntries(
    Object.entries({ ...record.open, ...patch }).filter(([, value]) => value !== undefined),
  ) as OpenBatch;
  return { ...record, open };
}

export function withoutOpen({ open: _open, ...others }: BatchRecord): BatchRecord {
  return others;
}

export function asChange({ commit: _commit, ...change }: BatchMember): BatchChange {
  return change;
}

/** Puts an approved version in line. One that has its place already keeps it, and so does the record. */
export function enqueue(record: BatchRecord, change: BatchChange): BatchRecord {
  const { taskId, head } = change;
  const { line, open, leftOut } = record;
  const isThis = (other: { readonly taskId: string; readonly head: string }) =>
    other.taskId === taskId && other.head === head;
  if ([...line, ...(open?.members ?? []), ...(record.sentBack ?? [])].some(isThis)) return record;
  const left = open?.members.some((member) => member.taskId === taskId)
    ? withoutMember(record, taskId)
    : record;
  return {
    ...left,
    line: line.some((other) => other.taskId === taskId)
      ? line.map((other) => (other.taskId === taskId ? change : other))
      : [...line, change],
    leftOut: leftOut.filter((entry) => entry.change.taskId !== taskId),
  };
}

/** Takes a task's change out of the line and out of the open batch. */
export function withdraw(record: BatchRecord, taskId: string): BatchRecord {
  const isIn = (changes: readonly BatchChange[] = []) => changes.some((change) => change.taskId === taskId);
  const withoutLeftOut = record.leftOut.filter((entry) => entry.change.taskId !== taskId);
  const left = isIn(record.open?.members) ? withoutMember(record, taskId) : record;
  if (left === record && !isIn(record.line) && withoutLeftOut.length === record.leftOut.length) return record;
  return {
    ...left,
    line: left.line.filter((change) => change.taskId !== taskId),
    leftOut: withoutLeftOut,
  };
}

function withoutMember(record: BatchRecord, taskId: string): BatchRecord {
  const members = record.open?.members.filter((member) => member.taskId !== taskId);
  return withOpen(record, { members, stale: true, trial: undefined });
}

/**
 * Gives a change other words at the same version. A batch that carries it must be combined anew; one that is held is, with
 * the end of its hold.
 */
export function revise(record: BatchRecord, { taskId, head, title, body }: BatchChange): BatchRecord {
  const isOther = (change: BatchChange) =>
    change.taskId === taskId && change.head === head && (change.title !== title || change.body !== body);
  if (record.line.some(isOther)) {
    return {
      ...record,
      line: record.line.map((change) => (isOther(change) ? { ...change, title, body } : change)),
    };
  }
  if (!record.open?.members.some(isOther)) return record;
  return withOpen(record, {
    members: record.open.members.map((member) => (isOther(member) ? { ...member, title, body } : member)),
    ...(!record.open.hold && { stale: true }),
  });
}

/** How long the oldest change in line waits for others, and the time now. */
export interface BatchGap {
  readonly gapMs: number;
  readonly now: number;
}

/** Whether a batch starts now. */
export function forms({ open, line }: BatchRecord, gap?: BatchGap): boolean {
  if (open || line.length === 0) return false;
  return !gap || line.some(({ at }) => gap.now - at >= gap.gapMs);
}

/**
 * What the next combine carries, in order. An open batch is combined with its own members alone, and with the line too
 * where that ends a hold.
 */
export function carried(record: BatchRecord, take?: 'line'): readonly BatchChange[] {
  const members = record.open?.members.map((member) => fixIn(record, asChange(member))) ?? [];
  if (record.open && take !== 'line') return members;
  const line = record.line.map((change) => fixIn(record, change));
  const returned = line.filter((change) => change.returned !== undefined).toSorted(byReturn);
  const waiting = line
    .filter((change) => change.returned === undefined)
    .toSorted((one, other) => one.at - other.at);
  const fixes = waiting.filter((change) => isDeclaredFix(record, change));
  const others = waiting.filter((change) => !isDeclaredFix(record, change));
  const ordered = [...returned, ...fixes, ...others.filter((change) => !change.onBatch)];
  const rebuilt = others.filter((change) => change.onBatch);
  return rebuilt
    .reduceRight<readonly BatchChange[]>(placeBehindItsBatch, [...members, ...ordered])
    .map((change) => change);

  function placeBehindItsBatch(before: readonly BatchChange[], change: BatchChange): readonly BatchChange[] {
    const last = before.findLastIndex((other) =>
      change.onBatch?.members.some(({ taskId, head }) => taskId === other.taskId && head === other.head),
    );
    // What its batch merged lies under every batch to come, so it goes in front of the line.
    return before.toSpliced(last < 0 ? members.length : last + 1, 0, change);
  }
}

function byReturn(one: BatchChange, other: BatchChange): number {
  return (one.returned ?? 0) - (other.returned ?? 0);
}

/** Entries that were kept out by a change that is in line and in the batch no longer, and never merged. */
export function freedOfClash(record: BatchRecord): readonly LeftOut[] {
  const { line, open, receipts, leftOut } = record;
  const there = new Set([...line, ...(open?.members ?? []), ...receipts].map(({ taskId }) => taskId));
  return leftOut.filter(({ clash, ahead }) => clash && ahead !== undefined && !there.has(ahead));
}
