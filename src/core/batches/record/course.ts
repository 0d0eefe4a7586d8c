import type {
  BatchHold,
  BatchMember,
  BatchRecord,
  BatchSendBack,
  LeftOut,
  OpenBatch,
  TaskVersion,
  WrittenVersion,
} from '../../../shared/records/batch.ts';
import { declarationOf, withBases } from './fixes.ts';
import { asChange, withdraw, withOpen, withoutOpen } from './line.ts';

/** Fixes are measured from these, and none from one that is much older. */
const HELD_MAX = 20;
const FINISHED_KEPT_MS = 24 * 60 * 60_000;

/** What came of combining changes. */
export interface Combined {
  /** The default branch as its host has it now. */
  readonly base: string;
  /** The last member's commit; the base where nothing combined. */
  readonly head: string;
  readonly members: readonly BatchMember[];
  readonly leftOut: readonly LeftOut[];
  /** They wait in line for the change that they are built on. */
  readonly waiting: readonly { readonly taskId: string; readonly head: string }[];
}

/** The record with what was combined as the open batch, on its old branch and pull request where it was open. */
export function combined(record: BatchRecord, result: Combined, branch: string, at: number): BatchRecord {
  const known = withBases(record, result);
  const {
    hold: _hold,
    awaits: _awaits,
    trial: _trial,
    stale: _stale,
    passed: _passed,
    blockedSince: _blockedSince,
    refusedAt: _refusedAt,
    ...before
  }: Partial<OpenBatch> = known.open ?? {};
  const out = new Set(result.leftOut.map(({ change }) => change.taskId));
  const placed = new Set([...out, ...result.members.map(({ taskId }) => taskId)]);
  const waitsAgain = (known.open?.members ?? []).filter(({ taskId }) =>
    result.waiting.some((change) => change.taskId === taskId),
  );
  return {
    ...known,
    open: {
      at,
      ...before,
      branch,
      head: result.head,
      base: result.base,
      members: result.members.map(({ returned: _returned, ...member }) => member),
      ...(before.number !== undefined && { undescribed: true }),
    },
    line: [...waitsAgain.map(asChange), ...known.line.filter(({ taskId }) => !placed.has(taskId))],
    leftOut: [
      ...known.leftOut.filter(({ change }) => !placed.has(change.taskId)),
      ...result.leftOut.map((entry) => ({ ...entry, untold: true as const })),
    ],
  };
}

export function writtenIn(members: readonly WrittenVersion[]): WrittenVersion[] {
  return members.map(({ taskId, head, commit }) => ({ taskId, head, commit }));
}

/** Holds the open batch at its version. That its checks passed when they ran again holds until they fail anew. */
export function held(record: BatchRecord, hold: BatchHold): BatchRecord {
  const versions = [hold.head, ...record.held.filter((head) => head !== hold.head)].slice(0, HELD_MAX);
  const members = writtenIn(record.open?.members ?? []);
  const known = { ...record.heldMembers, [hold.head]: members };
  return {
    ...withOpen(record, { hold, ...(hold.reason === 'checks' && { passed: undefined }) }),
    held: versions,
    heldMembers: Object.fromEntries(Object.entries(known).filter(([head]) => versions.includes(head))),
  };
}

/** Lets the hold go: it ends as the batch is combined anew, with the line. */
export function release(record: BatchRecord): BatchRecord {
  return withOpen(record, { awaits: undefined, trial: undefined, passed: undefined, stale: true });
}

/** Takes changes out of the held batch. It stays held where it waits for a task's fix. */
export function sentBack(
  record: BatchRecord,
  changes: readonly BatchSendBack[],
  awaits?: string,
): BatchRecord {
  const left = changes.reduce((now, { taskId }) => withdraw(now, taskId), record);
  const known = { ...left, sentBack: [...(left.sentBack ?? []), ...changes] };
  return awaits === undefined
    ? release(known)
    : withOpen(known, { awaits, repair: awaits, trial: undefined });
}

/** The batch's pull request was closed without a merge: its changes go back to the front of the line. */
export function reopened(record: BatchRecord, at: number): BatchRecord {
  const { open } = record;
  if (!open) return record;
  const front = open.members.map((member, returned) => ({ ...asChange(member), returned }));
  const behind = record.line.map((change) =>
    change.returned === undefined ? change : { ...change, returned: change.returned + front.length },
  );
  return { ...ended(record, 'closed', at), line: [...front, ...behind] };
}

/**
 * What merged has its receipts, and a fix that went in is no fix any more. A change that joined only after that version
 * goes in front of the line.
 */
export function merged(
  record: BatchRecord,
  number: number,
  at: number,
  versions: readonly WrittenVersion[] = record.open?.members ?? [],
): BatchRecord {
  const { open, receipts, fixes = [] } = record;
  if (!open) return record;
  const tasks = new Set(versions.map(({ taskId }) => taskId));
  const settled = new Set(versions.map((version) => declarationOf(record, version)));
  const others = open.members.filter(({ taskId }) => !tasks.has(taskId));
  const next = others.length > 0 ? reopened(withOpen(record, { members: others }), at) : record;
  return {
    ...ended(record, 'merged', at),
    line: next.line.filter((change) => !versions.some((version) => isSameVersion(version, change))),
    receipts: [
      ...receipts.filter(({ taskId }) => !tasks.has(taskId)),
      ...versions.map(({ taskId, head, commit }) => ({ taskId, head, sha: commit, number, at })),
    ],
    ...(record.fixes && { fixes: fixes.filter((task) => !settled.has(task)) }),
  };
}

export function isSameVersion(one: TaskVersion, other: TaskVersion): boolean {
  return one.taskId === other.taskId && one.head === other.head;
}

/** The record without its open batch, which is told among those that ended. */
export function ended(record: BatchRecord, outcome: 'merged' | 'closed', at: number): BatchRecord {
  const { open, finished = [] } = record;
  if (!open) return record;
  const { number, branch } = open;
  const end = { ...(number !== undefined && { number }), branch, outcome, at };
  return { ...withoutOpen(record), finished: [end, ...finished] };
}

/**
 * The record without what nobody asks for any more: receipts and send-backs of closed tasks that no open change is built on,
 * and batches that ended a day ago, unless somebody was told to build on one.
 */
export function pruned(record: BatchRecord, isClosed: (taskId: string) => boolean, now: number): BatchRecord {
  const {
    receipts,
    sentBack: sent,
    rebuilds,
    leftOut,
    finished,
    fixes,
    fixHeads = {},
    fixBases = {},
  } = record;
  const openRebuilds = rebuilds?.filter(({ taskId }) => !isClosed(taskId));
  const isNamed = (branch: string) => openRebuilds?.some((rebuild) => rebuild.branch === branch);
  const builtOn = tasksBelow(record, openRebuilds);
  const declaredBy = new Set(fixes?.filter((task) => record.open || !isClosed(task)));
  const ofFixes = (by: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(by).filter(([task]) => declaredBy.has(task)));
  const next: BatchRecord = {
    ...record,
    receipts: receipts.filter(({ taskId }) => !isClosed(taskId) || builtOn.has(taskId)),
    leftOut: leftOut.filter(({ change }) => !isClosed(change.taskId)),
    ...(sent && { sentBack: sent.filter(({ taskId }) => !isClosed(taskId)) }),
    ...(openRebuilds && { rebuilds: openRebuilds }),
    ...(finished && {
      finished: finished.filter(({ at, branch }) => now - at < FINISHED_KEPT_MS || isNamed(branch)),
    }),
    ...(fixes && { fixes: [...declaredBy], fixHeads: ofFixes(fixHeads), fixBases: ofFixes(fixBases) }),
  };
  return sizeOf(next) === sizeOf(record) ? record : next;
}

/** The tasks whose changes lie under those that are still to go in. */
function tasksBelow(
  { line, open, leftOut, heldMembers = {}, fixes = [] }: BatchRecord,
  rebuilds: BatchRecord['rebuilds'] = [],
): ReadonlySet<string | undefined> {
  const changes = [...line, ...(open?.members ?? []), ...leftOut.map(({ change }) => change)];
  const versions = [
    ...changes.flatMap(({ onBatch }) => onBatch ?? []),
    ...rebuilds.map(({ batch }) => batch),
    ...(fixes.length > 0 ? Object.values(heldMembers).map((members) => ({ members })) : []),
  ];
  return new Set([
    ...changes.map(({ after }) => after),
    ...versions.flatMap(({ members }) => members.map(({ taskId }) => taskId)),
  ]);
}

function sizeOf({ receipts, leftOut, sentBack: sent, rebuilds, finished, fixes }: BatchRecord): number {
  return [receipts, leftOut, sent, rebuilds, finished, fixes].reduce(
    (sum, list) => sum + (list?.length ?? 0),
    0,
  );
}
