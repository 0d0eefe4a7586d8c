/*
 * Turns a repository's batch record into the view that people are shown. `batchesView` builds it
 * in one pass and spreads optional parts in only where the record has them. `batchRepairOf` reads
 * who repairs the open batch, and `repairView` joins that with the task's shown form. Nothing is
 * fetched or kept: task details, labels and the current time come from the caller.
 */
import type { BatchRecord } from '../../shared/records/batch.ts';
import type { BatchesView } from '../../shared/records/batchesView.ts';

type ShownTask = NonNullable<BatchesView['open']>['members'][number];
type Repair = { readonly task: string; readonly own: boolean; readonly fixing: boolean };

/** For so long people are shown a batch that has ended. */
const SHOWN_MS = 24 * 60 * 60_000;

/** Who repairs the held batch, as its record tells. */
export function batchRepairOf({ open, fixes = [] }: BatchRecord): Repair | undefined {
  const { repair: task, members = [] } = open ?? {};
  if (task === undefined) return undefined;
  // With members a and b, repair b and fixes [b], both flags are true. A repairing task from
  // outside the members gets `own` false.
  return { task, own: members.some(({ taskId }) => taskId === task), fixing: fixes.includes(task) };
}

export function repairView(
  repair: Repair | undefined,
  taskOf: (taskId: string) => ShownTask,
): NonNullable<BatchesView['open']>['repair'] {
  // An open batch that nobody repairs gets an explicit null, unlike the other missing parts, whose
  // keys are left out.
  if (repair === undefined) return null;
  const { task, own, fixing } = repair;
  return { ...taskOf(task), own, fixing };
}

export function batchesView(
  repoId: string,
  record: BatchRecord,
  {
    taskOf,
    labelOf,
    name,
    now,
  }: {
    readonly taskOf: (taskId: string) => ShownTask;
    readonly name: string;
    readonly now: number;
    readonly labelOf: (change: { readonly number?: number; readonly branch: string }) => string;
  },
): BatchesView {
  const { line, open, ways, finished = [] } = record;
  return {
    repoId,
    name,
    waiting: line.length,
    ...(ways && { ways }),
    ...(open && {
      open: {
        label: labelOf({ branch: open.branch, ...(open.number !== undefined && { number: open.number }) }),
        ...(open.url !== undefined && { url: open.url }),
        members: open.members.map(({ taskId }) => taskOf(taskId)),
        ...(open.hold && { hold: open.hold }),
        repair: repairView(batchRepairOf(record), taskOf),
      },
    }),
    finished: finished
      .filter(({ at }) => now - at < SHOWN_MS)
      .map(({ branch, number, outcome, at }) => ({
        label: labelOf({ branch, ...(number !== undefined && { number }) }),
        ...{ outcome, at },
      })),
  };
}
