import { candidateHead, type MergeAuthorization } from '../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../shared/records/task.ts';

export function approvalOf({ delivery }: Pick<TaskRecord, 'delivery'>): MergeAuthorization | undefined {
  return delivery?.mergeAuthorization;
}

/** The version at which a merge closed the task; nothing when no approval was spent on its close. */
export function mergedAt(task: Pick<TaskRecord, 'closedReason' | 'delivery'>): string | undefined {
  const approval = task.closedReason === 'merged' ? approvalOf(task) : undefined;
  return approval?.status === 'consumed' ? candidateHead(approval) : undefined;
}
