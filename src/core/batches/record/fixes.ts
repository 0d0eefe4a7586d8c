import type { BatchChange, BatchRecord } from '../../../shared/records/batch.ts';

/**
 * The task whose declaration makes this change the fix of a held batch: its own, or that of the task which named this
 * very commit, whoever brings it.
 */
export function declarationOf(
  { fixes = [], fixHeads = {} }: BatchRecord,
  { taskId, head }: Pick<BatchChange, 'taskId' | 'head'>,
): string | undefined {
  return fixes.includes(taskId) ? taskId : fixes.find((task) => fixHeads[task] === head);
}

export function isDeclaredFix(record: BatchRecord, change: BatchChange): boolean {
  return declarationOf(record, change) !== undefined;
}

/** The change as a combine carries it: marked where it is a fix, and with the version that the fix was first tried on. */
export function fixIn(record: BatchRecord, change: BatchChange): BatchChange {
  const { fix: _fix, ...plain } = change;
  const task = declarationOf(record, change);
  if (task === undefined) return plain;
  const heldBase = change.heldBase ?? record.fixBases?.[task];
  return { ...plain, fix: true, ...(heldBase !== undefined && { heldBase }) };
}

/** Records that a task's change mends the held batch; with a commit, that whoever brings that commit does. */
export function declared(record: BatchRecord, taskId: string, head?: string): BatchRecord {
  const { fixes = [], fixHeads = {}, open } = record;
  const { [taskId]: _before, ...others } = fixHeads;
  return {
    ...record,
    ...(open && { open: { ...open, repair: taskId } }),
    fixes: fixes.includes(taskId) ? fixes : [...fixes, taskId],
    fixHeads: head === undefined ? others : { ...others, [taskId]: head },
  };
}

/** Whether an approved fix stands in line that ends the hold. One whose run failed at that version ends none. */
export function fixWaits(record: BatchRecord): boolean {
  const { open, line, fixHeads = {} } = record;
  if (!open?.hold) return false;
  const { awaits, trial } = open;
  return line.some((change) => {
    if (trial?.failed && trial.task === change.taskId && trial.version === change.head) return false;
    if (awaits === undefined) return isDeclaredFix(record, change);
    return change.taskId === awaits || change.head === fixHeads[awaits];
  });
}

/** Keeps for each fix the held version that it was first combined on, whatever becomes of the push that follows. */
export function withBases(
  record: BatchRecord,
  {
    members,
    leftOut,
  }: {
    readonly members: readonly BatchChange[];
    readonly leftOut: readonly { readonly change: BatchChange }[];
  },
): BatchRecord {
  const bases = { ...record.fixBases };
  for (const change of [...members, ...leftOut.map((entry) => entry.change)]) {
    const task = change.heldBase === undefined ? undefined : declarationOf(record, change);
    if (task !== undefined && change.heldBase !== undefined) bases[task] ??= change.heldBase;
  }
  return Object.keys(bases).length === Object.keys(record.fixBases ?? {}).length
    ? record
    : { ...record, fixBases: bases };
}
