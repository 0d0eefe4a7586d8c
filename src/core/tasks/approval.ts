import { z } from 'zod';
import type { TaskRecord } from '../../shared/records/task.ts';

/** What the task graph reads of a kept approval of a change. */
const approvalSchema = z.looseObject({
  /** "standing", then "consumed" by the merge, or ended in another way. */
  status: z.string(),
  issuer: z.string().optional(),
  /** Taken from the captain's recorded words, not from a click. */
  fromWords: z.boolean().optional(),
  at: z.number().optional(),
  approvedHead: z.string(),
  /** The accepted repairs, each of which moved the approval on to a newer version. */
  lineage: z.array(z.looseObject({ toHead: z.string() })).default([]),
  card: z.looseObject({ id: z.string(), offerId: z.string().optional() }).optional(),
});
export type Approval = z.infer<typeof approvalSchema>;

export function approvalOf(task: Pick<TaskRecord, 'delivery'>): Approval | undefined {
  return approvalSchema.safeParse(task.delivery?.mergeAuthorization).data;
}

/** The newest version that an approval covers. */
export function newestApproved(approval: Pick<Approval, 'approvedHead' | 'lineage'>): string {
  return approval.lineage.at(-1)?.toHead ?? approval.approvedHead;
}

/** The version at which a merge closed the task; nothing when no approval was spent on its close. */
export function mergedAt(task: Pick<TaskRecord, 'closedReason' | 'delivery'>): string | undefined {
  const approval = task.closedReason === 'merged' ? approvalOf(task) : undefined;
  return approval?.status === 'consumed' ? newestApproved(approval) : undefined;
}
