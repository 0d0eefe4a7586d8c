import { sameValue } from '../../../shared/common/sameValue.ts';
import type { BatchRecord, BatchVersion, OpenBatch, TaskVersion } from '../../../shared/records/batch.ts';

/** The open batch's version, and what it carries. */
export function versionOf({ head, members }: OpenBatch): BatchVersion {
  return { head, members: members.map((member) => ({ taskId: member.taskId, head: member.head })) };
}

/** Whether this very version was told already to be built anew on the open batch as it is now. */
export function rebuildTold({ open, rebuilds = [] }: BatchRecord, { taskId, head }: TaskVersion): boolean {
  const told = rebuilds.find((rebuild) => rebuild.taskId === taskId);
  return (
    open !== undefined &&
    told?.head === head &&
    told.branch === open.branch &&
    sameValue(told.batch.members, versionOf(open).members)
  );
}

/** Records that a change's crewmate is told to build it anew on the open batch, and answers whether that is news. */
export function toldRebuild(
  record: BatchRecord,
  { taskId, head }: TaskVersion,
  at: number,
): { readonly record: BatchRecord; readonly fresh: boolean } {
  const { open, rebuilds = [] } = record;
  if (!open || rebuildTold(record, { taskId, head })) return { record, fresh: false };
  const told = { taskId, head, branch: open.branch, batch: versionOf(open), at };
  return {
    record: { ...record, rebuilds: [...rebuilds.filter((rebuild) => rebuild.taskId !== taskId), told] },
    fresh: true,
  };
}

/** The batch version that a change's branch counts as built on: the open one, or the one that its crewmate was told of. */
export function builtOnBatch(
  { open, rebuilds = [] }: BatchRecord,
  taskId: string,
  version: string,
): BatchVersion | undefined {
  if (open?.head === version) return versionOf(open);
  return rebuilds.find((rebuild) => rebuild.taskId === taskId && rebuild.batch.head === version)?.batch;
}

/** What a change was told to be built anew on, for as long as that batch is open or has merged. */
export function standingRebuild(
  { open, rebuilds = [], finished = [] }: BatchRecord,
  { taskId, head }: TaskVersion,
): { readonly head: string; readonly branch: string } | undefined {
  const told = rebuilds.find((rebuild) => rebuild.taskId === taskId && rebuild.head === head);
  if (!told) return undefined;
  const stands =
    open?.branch === told.branch ||
    finished.some(({ branch, outcome }) => branch === told.branch && outcome === 'merged');
  return stands ? { head: told.batch.head, branch: told.branch } : undefined;
}
